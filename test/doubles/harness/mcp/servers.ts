// The scripted agent's MCP servers: those in its file, those that a session provides, and any
// that it is asked to probe.
import { readFileSync } from 'node:fs';
import { join } from 'node:path';
import { agentDir } from '../log';
import { asParams, type Params } from '../rpc';
import type { ToolResult } from '../steps';
import { cachedTools, cacheTools } from './metadataCache';

/** Loaded only when needed, because the library would slow down every start of the agent. */
const loadClient = () => import('./client');

export function configFile(): string {
  const { VEXEL_E2E, NODE_ENV, VEXEL_DESKTOP_CONFIG_DIR: dataDir } = process.env;
  const isTestRun = VEXEL_E2E === '1' || NODE_ENV === 'test';
  return join(isTestRun && dataDir ? join(dataDir, 'harness') : agentDir(), 'mcp.json');
}

export function readServers(): Params {
  try {
    const root = asParams(JSON.parse(readFileSync(configFile(), 'utf8')));
    return asParams(root.mcpServers ?? root['mcp-servers']);
  } catch {
    return {};
  }
}

/** Converts the servers that a session was opened with to the format of the file. */
function sessionServers(entries: unknown[]): Params {
  const record = (pairs: unknown) =>
    Array.isArray(pairs) ? Object.fromEntries(pairs.map(({ name, value }) => [name, value])) : {};
  return Object.fromEntries(
    entries
      .map(asParams)
      .map(({ name, command, args, env, url, headers }) => [
        name,
        command ? { command, args, env: record(env) } : { url, headers: record(headers), auth: false },
      ]),
  );
}

export class McpServers {
  /** Read at startup: a changed file takes effect only after a restart. */
  readonly #servers = new Map(Object.entries(readServers()));

  async probe(name: string, server: Params, maySignIn: boolean): Promise<Params> {
    const { withClient, isUnauthorized, describe } = await loadClient();
    try {
      const { tools } = await withClient(name, server, maySignIn, (client) => client.listTools());
      const listed = tools.map(({ name, title, description }) => ({ name, title, description }));
      return { tools: listed, needsAuth: false, error: null };
    } catch (error) {
      const needsAuth = isUnauthorized(error);
      return { tools: [], needsAuth, error: needsAuth ? null : describe(error) };
    }
  }

  /** The session's own servers take precedence. */
  #find(name: string, brought: unknown[]): Params {
    const server = sessionServers(brought)[name] ?? this.#servers.get(name);
    if (!server) throw new Error(`No MCP server is called "${name}".`);
    return asParams(server);
  }

  async listTools(name: string, brought: unknown[]): Promise<ToolResult> {
    const server = this.#find(name, brought);
    const isOwn = server === this.#servers.get(name);
    const known = isOwn && cachedTools(name, server);
    if (known) return { text: known.join('\n') };
    const { withClient } = await loadClient();
    const { tools } = await withClient(name, server, false, (client) => client.listTools());
    const names = tools.map((tool) => tool.name);
    if (isOwn) cacheTools(name, server, names);
    return { text: names.join('\n') };
  }

  async call(name: string, brought: unknown[], tool: string, input: Params): Promise<ToolResult> {
    const { withClient } = await loadClient();
    const { content, isError } = await withClient(name, this.#find(name, brought), false, (client) =>
      client.callTool({ name: tool, arguments: input }),
    );
    const texts = Array.isArray(content) ? content.map((block) => asParams(block).text ?? '') : [];
    return { failed: isError === true, text: texts.join('\n') };
  }
}

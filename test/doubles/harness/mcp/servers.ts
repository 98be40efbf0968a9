// The scripted agent's MCP servers: those of its file, and any that it is asked to probe.
import { readFileSync } from 'node:fs';
import { join } from 'node:path';
import { agentDir } from '../log';
import { asParams, type Params } from '../rpc';
import type { ToolResult } from '../steps';

/** The library would make every start of the agent slower. */
const loadClient = () => import('./client');

function configFile(): string {
  const { VEXEL_E2E, NODE_ENV, VEXEL_DESKTOP_CONFIG_DIR: dataDir } = process.env;
  const isTestRun = VEXEL_E2E === '1' || NODE_ENV === 'test';
  return join(isTestRun && dataDir ? join(dataDir, 'harness') : agentDir(), 'mcp.json');
}

function readServers(): Params {
  try {
    const root = asParams(JSON.parse(readFileSync(configFile(), 'utf8')));
    return asParams(root.mcpServers ?? root['mcp-servers']);
  } catch {
    return {};
  }
}

export class McpServers {
  /** As they were at the start: only a restart takes up a changed file. */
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

  async call(name: string, tool: string, input: Params): Promise<ToolResult> {
    if (!this.#servers.has(name)) return { failed: true, text: `No MCP server is called "${name}".` };
    const { withClient } = await loadClient();
    const { content, isError } = await withClient(name, asParams(this.#servers.get(name)), false, (client) =>
      client.callTool({ name: tool, arguments: input }),
    );
    const texts = Array.isArray(content) ? content.map((block) => asParams(block).text ?? '') : [];
    return { failed: isError === true, text: texts.join('\n') };
  }
}

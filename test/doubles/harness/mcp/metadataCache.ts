// Caches the tools of the agent's own servers. The agent doesn't ask a server again while its entry is unchanged, even
// after a restart, so a caller that knows of changed tools must remove the server from the cache.
import { createHash } from 'node:crypto';
import { join } from 'node:path';
import { changeJson, readJson } from '../accountFile';
import { agentDir } from '../log';
import { asParams, type Params } from '../rpc';

const cacheFile = () => join(agentDir(), 'mcp-cache.json');
const readServers = (): Params => asParams(asParams(readJson(cacheFile())).servers);
const digestOf = (server: Params) => createHash('sha256').update(JSON.stringify(server)).digest('hex');

export function cachedTools(name: string, server: Params): string[] | undefined {
  const { digest, tools } = asParams(readServers()[name]);
  return digest === digestOf(server) && Array.isArray(tools) ? tools.map(String) : undefined;
}

export const cacheTools = (name: string, server: Params, tools: string[]): void =>
  changeJson(cacheFile(), { version: 1, servers: { ...readServers(), [name]: { digest: digestOf(server), tools } } });

import { mkdirSync, readFileSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { afterAll, afterEach, beforeAll, beforeEach, expect, it, vi } from 'vitest';
import { useTempDir } from '@/test/support/tempDir';
import { MCP_DOUBLE_TOKEN } from '../../mcp/facts';
import { startMcpServers } from '../../mcp/start';
import type { ServingDouble } from '../../serve';
import { agentDir } from '../log';
import { forgetGrant } from './forgetGrant';
import { McpServers } from './servers';

const dir = useTempDir();
let double: ServingDouble;
beforeAll(async () => void (double = await startMcpServers()));
afterAll(() => double.stop());
beforeEach(() => void vi.stubEnv('HOME', dir()));
afterEach(() => vi.unstubAllEnvs());

const probe = (path: string, maySignIn: boolean, more = {}) =>
  new McpServers().probe('library', { url: double.url + path, ...more }, maySignIn);
const connected = { tools: [{ name: 'search' }, { name: 'fetch' }], needsAuth: false, error: null };
const refused = { tools: [], needsAuth: true, error: null };

it('connects only with the right token, and does not sign in to a server without OAuth', async () => {
  expect(await probe('/bearer', true)).toEqual(refused);
  expect(await probe('/bearer', true, { bearerToken: 'wrong' })).toEqual(refused);
  expect(await probe('/bearer', false, { bearerToken: MCP_DOUBLE_TOKEN })).toMatchObject(connected);
});

it('signs in only if allowed, and keeps the grant until it is deleted', async () => {
  expect(await probe('/oauth', false)).toEqual(refused);
  expect(await probe('/oauth', true)).toMatchObject(connected);
  expect(await probe('/oauth', false)).toMatchObject(connected);
  vi.spyOn(console, 'log').mockReturnValue();
  vi.stubEnv('VEXEL_SCRIPT', '{"forgetGrant":{"reason":"denied"}}');
  expect([await forgetGrant('library'), await probe('/oauth', false)]).toMatchObject([1, connected]);
  vi.stubEnv('VEXEL_SCRIPT', '{}');
  expect([await forgetGrant('library'), await probe('/oauth', false)]).toMatchObject([0, refused]);
});

it('asks its own server for the tools only once', async () => {
  const servers = { library: { url: `${double.url}/open` } };
  mkdirSync(agentDir(), { recursive: true });
  writeFileSync(join(agentDir(), 'mcp.json'), JSON.stringify({ mcpServers: servers }));
  const listed = () => new McpServers().listTools('library', []);
  expect(await listed()).toEqual({ text: 'search\nfetch' });
  const cache = join(agentDir(), 'mcp-cache.json');
  writeFileSync(cache, readFileSync(cache, 'utf8').replace('fetch', 'old'));
  expect(await listed()).toEqual({ text: 'search\nold' });
});

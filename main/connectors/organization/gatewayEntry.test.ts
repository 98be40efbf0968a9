// Uses a real configuration file, because other programs can change it too.
import { existsSync, readFileSync, writeFileSync } from 'node:fs';
import path from 'node:path';
import { expect, it, vi } from 'vitest';
import { ORGANIZATION_HEADER, REGION_API_BASE_URLS } from '@/shared/constants/build';
import { MODEL_PROVIDER_ID } from '@/shared/constants/models';
import type { Credential } from '@/shared/types/account';
import { useTempDir } from '@/test/support/tempDir';
import { createHarnessMcpConfigService } from '../mcpConfig/configService';
import { createGatewayEntryManager } from './gatewayEntry';

const dir = useTempDir();
const file = () => path.join(dir(), 'mcp.json');

const KEY: Credential = { type: 'apiKey', key: 'new' };
const TOKEN: Credential = { type: 'oauth', token: 't', orgId: 'org', region: ' EU ' };
const ofKey = { type: 'http', url: `${REGION_API_BASE_URLS.us}/mcp`, headers: { Authorization: 'Bearer new' } };
const ofToken = {
  type: 'http',
  url: `${REGION_API_BASE_URLS.eu}/mcp`,
  auth: { provider: MODEL_PROVIDER_ID },
  headers: { [ORGANIZATION_HEADER]: 'org' },
};

function entryOver(stored: unknown, credential?: Credential) {
  const other = { command: 'run' };
  const write = (server: unknown) =>
    writeFileSync(file(), JSON.stringify({ mcpServers: { other, 'vexel-mcp-gateway': server } }));
  if (stored !== undefined) write(stored);
  const config = createHarnessMcpConfigService({ filePath: file(), revealPath: async () => {} });
  const credentials = { current: async () => credential };
  const manager = createGatewayEntryManager({ config, credentials, emit: () => {} });
  const left = () =>
    existsSync(file()) ? JSON.parse(readFileSync(file(), 'utf8')).mcpServers['vexel-mcp-gateway'] : undefined;
  return { manager, config, left, write };
}

it.each<[string, unknown, Credential, unknown]>([
  ['nothing', undefined, KEY, ofKey],
  ['no object', 'text', TOKEN, ofToken],
  [
    'an older key and what the user added',
    { url: 'x', headers: { AUTHORIZATION: 'old', Team: 'a' }, bearerToken: 's', oauth: {}, lifecycle: 'eager' },
    KEY,
    { ...ofKey, headers: { ...ofKey.headers, Team: 'a' }, lifecycle: 'eager' },
  ],
  ['a key', ofKey, TOKEN, ofToken],
  ['a single sign-on', ofToken, KEY, ofKey],
])('replaces %s with the current credential, once', async (_name, stored, credential, expected) => {
  const { manager, left } = entryOver(stored, credential);
  expect(await manager.reconcile(true)).toEqual({ status: 'ok', changed: true });
  expect(left()).toEqual(expected);
  const written = readFileSync(file());
  expect([await manager.ensure(), await manager.reconcile(true)]).toMatchObject([
    { changed: false },
    { changed: false },
  ]);
  expect(readFileSync(file())).toEqual(written);
  expect(await manager.reconcile(false)).toEqual({ status: 'ok', changed: true });
  expect(await manager.remove()).toEqual({ status: 'ok', changed: false });
  expect(left()).toBeUndefined();
});

it.each<[string, unknown, Credential | undefined, boolean]>([
  ['the current key', ofKey, KEY, false],
  ['the previous key', ofKey, { type: 'apiKey', key: 'newer' }, true],
  ['a key after a sign-out', ofKey, undefined, true],
  ['a key before a single sign-on', ofKey, TOKEN, true],
  ['the current single sign-on', ofToken, TOKEN, false],
  ['another organization', ofToken, { ...TOKEN, orgId: 'other' }, true],
  ['a single sign-on before a key', ofToken, KEY, true],
  ['no key after a sign-out', ofToken, undefined, false],
])('removes an entry with %s: %4$s', async (_name, stored, credential, changed) => {
  expect(await entryOver(stored, credential).manager.removeForeign()).toEqual({ status: 'ok', changed });
});

it('reports why it cannot write; a problem with the file takes precedence over a missing key', async () => {
  const { manager, config, write, left } = entryOver(ofKey);
  const noKey = { kind: 'missing-api-key', message: 'no credential resolved for the gateway entry' };
  expect([await manager.ensure(), await manager.reconcile(true)]).toMatchObject([noKey, noKey]);

  const original = config.getConfig.bind(config);
  let writes = 0;
  const spy = vi.spyOn(config, 'getConfig').mockImplementation(async () => {
    const view = await original();
    write({ ...ofKey, writes: ++writes });
    return view;
  });
  const message = 'the harness MCP config kept changing while removing the gateway entry';
  expect(await manager.remove()).toMatchObject({ kind: 'config-write', message });
  expect(left()).toMatchObject({ writes: 3 });
  spy.mockRestore();

  writeFileSync(file(), '{');
  const unreadable = expect.stringMatching(/^the harness MCP config is unreadable: malformed JSON: /);
  expect(await manager.reconcile(true)).toMatchObject({ kind: 'config-write', message: unreadable });
  expect(await manager.removeForeign()).toEqual({ status: 'ok', changed: false });
});

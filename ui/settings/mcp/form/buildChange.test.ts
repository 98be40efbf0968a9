// Tests the form with a real file: the server is loaded into the form, edited and saved back to the file.
import { readFileSync, writeFileSync } from 'node:fs';
import path from 'node:path';
import { expect, it } from 'vitest';
import { createHarnessMcpConfigService } from '@/main/connectors/mcpConfig/configService';
import { harnessMcpChangeSchema } from '@/shared/mcp/config';
import { useTempDir } from '@/test/support/tempDir';
import { buildChange } from './buildChange';
import {
  defaultFormState,
  deriveServerKind,
  NEW_SECRET_ROW,
  type BaseFormState,
  type StdioFields,
  type UrlFields,
} from './formState';
import { validateForm } from './validation';

type Typed = Partial<BaseFormState & StdioFields & UrlFields>;

// oxlint-disable-next-line react/rules-of-hooks -- a fixture of the test runner, not a hook
const dir = useTempDir();
const url = 'https://mcp.example/mcp';
const row = (name: string, value = '', clear = false) => ({ ...NEW_SECRET_ROW, name, value, clear });

/** Edits the only server in the file, or adds one to an empty file. Returns the servers in the file afterwards. */
async function save(mcpServers: object, typed: Typed = {}): Promise<unknown> {
  const filePath = path.join(dir(), 'mcp.json');
  writeFileSync(filePath, JSON.stringify({ mcpServers }));
  const service = createHarnessMcpConfigService({ filePath, revealPath: async () => {} });
  const { revision, servers } = await service.getConfig();
  const server = servers[0] ?? null;
  const form = { ...defaultFormState(server, typed.command ? 'stdio' : deriveServerKind(server)), ...typed };
  expect(validateForm(form)).toBeNull();
  const changes = [harnessMcpChangeSchema.parse(buildChange(form, server))];
  expect(await service.applyChanges({ baseRevision: revision, changes })).toMatchObject({ status: 'applied' });
  return (JSON.parse(readFileSync(filePath, 'utf8')) as { mcpServers: unknown }).mcpServers;
}

it.each([
  { command: 'run', args: ['-x', ' '], cwd: '/srv', env: { KEY: 'secret', PORT: 3000, ' ODD': 'kept' }, type: 'own' },
  { command: 'run', directTools: ['a'], excludeTools: ['b'], idleTimeout: 0, exposeResources: false, debug: true },
  { command: 'run', directTools: [] },
  { url, directTools: false, oauth: false, headers: { 'X-Key': 'secret' } },
  { url, directTools: true, auth: false, oauth: false },
  { url, bearerTokenEnv: 'TOKEN' },
  { url, auth: { provider: 'corp', audience: 'tools' } },
  { url, auth: 'bearer', bearerToken: 'secret', bearerTokenEnv: 'TOKEN' },
  { url, auth: 'bearer', bearerTokenEnv: 'TOKEN' },
  {
    url,
    auth: 'oauth',
    oauth: { grantType: 'client_credentials', clientId: 'me', clientSecret: 's', scope: 'a', redirectUri: url },
  },
])('changes only the lifecycle of %j, even if a new server could not have its name', async (entry) => {
  const id = ' team/files';
  expect(await save({ [id]: entry }, { lifecycle: 'eager' })).toEqual({ [id]: { ...entry, lifecycle: 'eager' } });
});

it.each<[Typed, object]>([
  [{ url: ` ${url} ` }, { url }],
  [
    {
      command: ' run ',
      args: [' a '],
      cwd: ' /srv ',
      env: [row(' KEY ', ' v '), row('EMPTY', ' ')],
      idleTimeout: '05',
    },
    { command: 'run', args: [' a '], cwd: '/srv', env: { KEY: ' v ' }, idleTimeout: 5 },
  ],
  [
    { url, authMode: 'oauth', oauthClientId: ' me ', oauthClientSecret: ' s ', bearerToken: 'of another mode' },
    { url, auth: 'oauth', oauth: { grantType: 'authorization_code', clientId: 'me', clientSecret: ' s ' } },
  ],
])('adds %j', async (typed, entry) => {
  expect(await save({}, { id: ' my server ', ...typed })).toEqual({
    'my server': { ...entry, exposeResources: false, debug: false },
  });
});

const BEARER = { url, auth: 'bearer', bearerToken: 'old' };
const TOKEN_CLEARED = { bearerTokenStored: false, bearerTokenClear: true };

it.each<[string, object, Typed, object]>([
  [
    'keeps, replaces, clears, removes and renames rows',
    { command: 'run', env: { KEPT: '1', TYPED: '2', CLEARED: '3', REMOVED: '4', OLD: '5' } },
    { env: [row('KEPT'), row('TYPED', 'new'), row('CLEARED', '', true), row('RENAMED')] },
    { command: 'run', env: { KEPT: '1', TYPED: 'new' } },
  ],
  [
    'removes emptied fields',
    { command: 'run', args: ['a'], cwd: '/srv', directTools: ['a'], excludeTools: ['b'] },
    { args: [], cwd: '', directToolsMode: 'none', excludeTools: [] },
    { command: 'run' },
  ],
  ['replaces a token', BEARER, { bearerToken: 'new' }, { ...BEARER, bearerToken: 'new' }],
  [
    'replaces a token with a variable',
    BEARER,
    { authMode: 'bearer-env', bearerTokenEnv: ' TOKEN ' },
    { url, auth: 'bearer', bearerTokenEnv: 'TOKEN' },
  ],
  [
    'deletes a cleared token, whichever mode is chosen afterwards',
    BEARER,
    { ...TOKEN_CLEARED, authMode: 'auto' },
    { url },
  ],
  [
    'removes a provider and a variable when the mode changes',
    { url, auth: { provider: 'corp' }, bearerTokenEnv: 'TOKEN' },
    { authMode: 'bearer', bearerToken: 'old' },
    BEARER,
  ],
  ['treats "bearer" without a token as no authentication', { url, auth: 'bearer' }, {}, { url, auth: false }],
])('%s', async (_what, stored, typed, entry) => {
  expect(await save({ mine: stored }, typed)).toEqual({ mine: entry });
});

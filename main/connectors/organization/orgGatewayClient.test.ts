/*
 * Runs `OrgGatewayClient` against a fake API, so no network is involved. `gateway` serves the two
 * lists page by page, following the limit and cursor that the client puts in its URLs, which
 * exercises the real paging and parsing code. The tests cover joining connections with their apps,
 * rejecting malformed lists and sign-in answers, and stopping on a list without end.
 */
import { expect, it, vi } from 'vitest';
import { OrgGatewayClient } from './orgGatewayClient';

const connection = (id: string, auth: unknown = { oauthApp: { oauthAppId: 'app' } }) => ({
  id,
  name: `Name of ${id}`,
  serverUri: 'https://server.example/mcp',
  auth,
});
const app = { id: 'app', name: 'App', clientId: 'client', callerState: 'CONNECTION_STATE_ERROR' };

/** Returns both lists in pages of the given size. */
function gateway(connections: unknown, apps: unknown) {
  const readJson = vi.fn(async (path: string) => {
    // The client passes a path without a host, which `URL` can only parse with a base.
    const { pathname, searchParams } = new URL(path, 'https://api.example');
    const items = pathname.endsWith('/connections') ? connections : apps;
    // A value that isn't a list goes out unchanged as `items`, which lets a test send a malformed
    // page.
    if (!Array.isArray(items)) return { items };
    const from = Number(searchParams.get('page.cursor') ?? 0);
    const to = from + Number(searchParams.get('page.limit'));
    // With 252 items and a limit of 100, the first two pages carry the cursors "100" and "200",
    // and the third ends the list.
    return { items: items.slice(from, to), nextPageCursor: to < items.length ? String(to) : '' };
  });
  const sendJson = vi.fn(async (): Promise<unknown> => ({}));
  return { readJson, sendJson, client: new OrgGatewayClient({ norvexApi: { readJson, sendJson } }) };
}

it('combines connections with their apps from all pages, and omits those without a sign-in', async () => {
  const rows = Array.from({ length: 250 }, (_, index) => connection(`c${index}`));
  // `shared` names no app, and `orphan` names one that the app list lacks. Both must be absent
  // from the result.
  const others = [connection('shared', {}), connection('orphan', { oauthApp: { oauthAppId: 'gone' } })];
  // Neither `discovery: null` nor the unfamiliar `callerState` may cause a rejection. The state
  // becomes CONNECTION_STATE_UNSPECIFIED instead.
  const { client, readJson } = gateway([...others, ...rows], [{ ...app, discovery: null, callerState: 'NEW' }]);
  const connectors = await client.listOrgConnectors('a/b');
  expect(connectors.map(({ id }) => id)).toEqual(rows.map(({ id }) => id));
  expect(connectors[0]).toEqual({
    id: 'c0',
    name: 'Name of c0',
    serverUri: 'https://server.example/mcp',
    oauthAppId: 'app',
    appName: 'App',
    callerState: 'CONNECTION_STATE_UNSPECIFIED',
  });
  const path = '/vandrel/v1beta/organizations/a%2Fb';
  // Sorted, because the two lists are requested at the same time and their calls can interleave.
  expect(readJson.mock.calls.flat().sort()).toEqual([
    `${path}/mcp-gateway-admin/connections?page.limit=100`,
    `${path}/mcp-gateway-admin/connections?page.limit=100&page.cursor=100`,
    `${path}/mcp-gateway-admin/connections?page.limit=100&page.cursor=200`,
    `${path}/oauth-apps?page.limit=100`,
  ]);
});

// In the fourth case a valid row precedes the bad one, yet the call must fail instead of returning
// the valid row.
it.each([
  [{}, [], 'items not a list): /mcp-gateway-admin/connections'],
  [[connection('c', { oauthApp: {} })], [], 'connection row)'],
  [[connection('c', null)], [], 'connection row)'],
  [[connection('c'), { ...connection('d'), name: '' }], [app], 'connection row)'],
  [[], [{ ...app, scopes: 'all' }], 'OAuth app row)'],
  [[], [{ ...app, hostPatterns: ['*', 1] }], 'OAuth app row)'],
  [[], [{ ...app, discovery: {} }], 'OAuth app row)'],
])('rejects the lists %j and %j completely', async (connections, apps, fault) => {
  const message = `MCP gateway response malformed (${fault}`;
  await expect(gateway(connections, apps).client.listOrgConnectors('o')).rejects.toMatchObject({
    kind: 'invalid-response',
    message,
  });
});

it('gives up on a list that never ends', async () => {
  const { client, readJson } = gateway([], []);
  // The mock has already recorded the current call at this point, so the cursor is "1" on the
  // first page and is never empty.
  readJson.mockImplementation(async () => ({ items: [], nextPageCursor: String(readJson.mock.calls.length) }));
  await expect(client.listOAuthApps('o')).rejects.toMatchObject({ kind: 'invalid-response' });
  expect(readJson).toHaveBeenCalledTimes(50);
});

it.each([
  [[], 'MCP gateway response malformed (login:start): '],
  [{ authorizeUri: 'https://sign-in.example' }, 'MCP gateway login:start missing authorizeUri or state: '],
])('rejects %j as the start of a sign-in', async (answer, message) => {
  const { client, sendJson } = gateway([], []);
  sendJson.mockResolvedValue(answer);
  // The colon in the app's id is escaped, while the one in `login:start` belongs to the path and
  // stays as it is.
  await expect(client.startOAuthLogin('o', 'a:b', 'https://back.example')).rejects.toMatchObject({
    kind: 'invalid-response',
    message: `${message}/vandrel/v1beta/organizations/o/oauth-apps/a%3Ab/login:start`,
  });
});

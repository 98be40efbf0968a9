import fs from 'node:fs';
import path from 'node:path';
import { afterEach, describe, expect, it, vi } from 'vitest';
import { useTempDir } from '@/test/support/tempDir';
import type { AccountService } from '../api/accountService';
import { NorvexApiClient } from '../api/norvexApiClient';
import { RemoteWorkspacesClient } from './remoteWorkspacesClient';
import { makeRemoteWorkspacesSource, RemoteWorkspacesService } from './remoteWorkspacesService';

/** Each request receives the next response: records as JSON, strings unchanged. The last response is repeated. */
function scripted(...answers: (readonly [status: number, body: unknown])[]) {
  const asked: string[] = [];
  const norvexApi = new NorvexApiClient({
    credentials: { source: 'test', current: async () => ({ type: 'apiKey', key: 'k' }) },
    transport: async (url, { method, body = '' }) => {
      const [status, answer] = answers[Math.min(asked.length, answers.length - 1)]!;
      asked.push(`${method} ${url.replace(/^https:\/\/[^/]+/, '')} ${body}`.trim());
      const text = typeof answer === 'string' ? answer : JSON.stringify(answer);
      return { ok: status < 300, status, json: async () => JSON.parse(text) as unknown, text: async () => text };
    },
  });
  return { norvexApi, client: new RemoteWorkspacesClient(norvexApi), asked };
}

const row = (id: string, more = {}) => ({ id, status: 'ACTIVE', ...more });

describe('the list', () => {
  const LIST = 'GET /vandrel/v1beta/organizations/a%2Fb/workspaces?page.limit=100&creatorId=u%261';

  it('combines all pages, names each workspace and omits those with an unknown status', async () => {
    const { client, asked } = scripted(
      [200, { items: [row('w1', { description: 'One' }), row('w2', { status: 'MELTED' })], nextPageCursor: 'c=1' }],
      [200, { items: [row('w3', { description: '', status: 'SUSPENDED' })], nextPageCursor: '' }],
    );
    expect(await client.listRemoteWorkspaces('a/b', 'u&1')).toEqual([
      { id: 'w1', name: 'One', status: 'ACTIVE' },
      { id: 'w3', name: 'w3', status: 'SUSPENDED' },
    ]);
    expect(asked).toEqual([LIST, `${LIST}&page.cursor=c%3D1`]);
  });

  it.each([
    ['never ends', { items: [], nextPageCursor: 'more' }, 'did not terminate after 50 pages', 50],
    ['is not a list', { items: {} }, 'the remote workspace list is malformed', 1],
    ['has a row without an id', { items: [row('w1'), row('')] }, 'a remote workspace row is missing its id', 1],
  ])('that %s fails', async (_name, answer, words, requests) => {
    const { client, asked } = scripted([200, answer]);
    const failure = { kind: 'invalid-response', message: expect.stringContaining(words) as string };
    await expect(client.listRemoteWorkspaces('o', 'u')).rejects.toMatchObject(failure);
    expect(asked).toHaveLength(requests);
  });
});

describe('one workspace', () => {
  it('can be read, and provides a new token for each request', async () => {
    const record = { id: 'w/1', uri: 'worker.example' };
    const { client, asked } = scripted(
      [200, record],
      [200, { token: 't1', expireTime: 'soon' }],
      [200, { token: 't2' }],
    );
    expect(await client.getRemoteWorkspace('o', 'w/1')).toEqual({ ...record, name: 'w/1' });
    expect(await client.exchangeWorkspaceToken('w/1')).toEqual({ token: 't1', expiresAt: 'soon' });
    expect(await client.exchangeWorkspaceToken('w/1')).toEqual({ token: 't2' });
    const exchange = 'POST /vandrel/v1beta/workspace-tokens:exchange {"workspaceId":"w/1"}';
    expect(asked).toEqual(['GET /vandrel/v1beta/organizations/o/workspaces/w%2F1', exchange, exchange]);
  });

  it('fails without an address or with an invalid token', async () => {
    const { client } = scripted([200, { id: 'w', token: '' }]);
    await expect(client.getRemoteWorkspace('o', 'w')).rejects.toThrow('is missing its id or uri');
    await expect(client.exchangeWorkspaceToken('w')).rejects.toThrow('carries no token');
  });

  it.each<[string, number, unknown, boolean]>([
    ['is resumed', 200, {}, true],
    ['is resumed with an empty response', 200, '', true],
    ['is running, according to the message', 400, { message: 'Workspace is not suspended' }, true],
    ['is running, according to a reason', 400, { details: [null, { reason: 'WORKSPACE_NOT_SUSPENDED' }] }, true],
    ['cannot be resumed', 400, { message: 'Quota', details: [{ reason: 'QUOTA' }] }, false],
    ['is not found', 404, { message: 'not suspended' }, false],
  ])('that %s', async (_name, status, answer, resumed) => {
    const { client, asked } = scripted([status, answer]);
    const outcome = client.resumeWorkspace('o', 'w');
    await (resumed ? outcome : expect(outcome).rejects.toMatchObject({ kind: 'http', status }));
    expect(asked).toEqual(['POST /vandrel/v1beta/organizations/o/workspaces/w:resume']);
  });
});

describe('the available workspaces', () => {
  const dir = useTempDir();
  afterEach(() => vi.unstubAllEnvs());

  const account = (organization = true, profile = true) =>
    ({
      getCurrentOrganization: async () => (organization ? { id: 'o', name: 'O' } : undefined),
      getProfile: async () => (profile ? { id: 'u', email: 'e', name: '' } : undefined),
    }) as AccountService;

  it('are those of the user in the current organization, otherwise an error tells the user what to do', async () => {
    const { norvexApi, asked } = scripted([200, { items: [row('w')] }]);
    expect(await makeRemoteWorkspacesSource(norvexApi, account()).listRemoteWorkspaces()).toHaveLength(1);
    expect(asked[0]).toContain('/organizations/o/workspaces?page.limit=100&creatorId=u');

    const signedOut = new RemoteWorkspacesClient(
      new NorvexApiClient({ credentials: { source: 'test', current: async () => undefined } }),
    );
    for (const [known, words] of [
      [account(false), 'No Norvex organization'],
      [account(true, false), 'No Norvex user profile'],
      [account(), 'No Norvex API key is configured'],
    ] as const) {
      await expect(new RemoteWorkspacesService(known, signedOut).listRemoteWorkspaces()).rejects.toMatchObject({
        code: 'REMOTE_WORKSPACES_NOT_CONFIGURED',
        message: expect.stringContaining(words) as string,
      });
    }
  });

  it('can be read from a file, which is read again for each call', async () => {
    const file = path.join(dir(), 'control.json');
    vi.stubEnv('VEXEL_TEST_REMOTE_WORKSPACES_CONTROL', file);
    const { norvexApi, asked } = scripted([500, '']);
    const source = makeRemoteWorkspacesSource(norvexApi, account());
    await expect(source.listRemoteWorkspaces()).rejects.toThrow(`at ${file} is unreadable or not JSON: ENOENT`);
    const workspaces = [{ id: 'w', name: 'W', status: 'FAILED' }];
    fs.writeFileSync(file, JSON.stringify({ workspaces }));
    expect(await source.listRemoteWorkspaces()).toEqual(workspaces);
    fs.writeFileSync(file, JSON.stringify({ workspaces: [...workspaces, { id: 'x', name: 'X', status: 'ODD' }] }));
    await expect(source.listRemoteWorkspaces()).rejects.toThrow(/row 1 must carry .*; got {"id":"x",.*"ODD"}\.$/);
    expect(asked).toEqual([]);
  });
});

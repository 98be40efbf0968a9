// Tests the double as a client sees it, over real connections.
import { once } from 'node:events';
import { Client } from 'ssh2';
import { afterEach, beforeEach, expect, it } from 'vitest';
import { createWebSocketStream, WebSocket } from 'ws';
import { REATTACH_MID_TURN_META_KEY } from '@/shared/acp/vendor';
import { useTempDir } from '@/test/support/tempDir';
import { type ApiDouble, startApi } from '../api/start';
import { gateIn } from '../harness/gate';
import { changeAccount } from '../harness/accountFile';
import { startWorkspaces, type WorkspaceDouble } from './start';

const dir = useTempDir();
let api: ApiDouble;
let workspaces: WorkspaceDouble;

beforeEach(async () => {
  [api, workspaces] = await Promise.all([startApi(dir()), startWorkspaces(dir())]);
  changeAccount({ apiKey: 'mine' }, dir());
});
afterEach(() => Promise.all([api.stop(), workspaces.stop()]));

const ask = async (method: string, path: string, body?: object) => {
  const options = { method, headers: { 'X-Api-Key': 'mine' }, ...(body && { body: JSON.stringify(body) }) };
  return (await fetch(`${api.url}/vandrel/v1beta${path}`, options)).json() as Promise<Record<string, string>>;
};

/** Gets the address and the header for a workspace from the web API. */
async function open(workspaceId: string) {
  const { uri } = await ask('GET', `/organizations/org_harbor/workspaces/${workspaceId}`);
  const { token } = await ask('POST', '/workspace-tokens:exchange', { workspaceId });
  return { uri: uri!, headers: { Authorization: `Bearer ${token}` } };
}

class Link {
  readonly messages: { id?: number; result?: unknown; params?: { update?: Record<string, unknown> } }[] = [];
  readonly closed: Promise<number>;
  constructor(readonly socket: WebSocket) {
    socket.on('message', (frame: Buffer) => {
      for (const line of frame.toString().trimEnd().split('\n')) this.messages.push(JSON.parse(line));
    });
    this.closed = once(socket, 'close').then(([code]) => code as number);
  }
  send(id: number, method: string, params: object): void {
    this.socket.send(`${JSON.stringify({ jsonrpc: '2.0', id, method, params })}\n`);
  }
  async request(id: number, method: string, params: object): Promise<Record<string, string>> {
    this.send(id, method, params);
    await expect.poll(() => this.messages.find((message) => message.id === id)).toBeDefined();
    return this.messages.find((message) => message.id === id)!.result as Record<string, string>;
  }
  text = () =>
    this.messages
      .flatMap(({ params }) => (params?.update?.sessionUpdate === 'agent_message_chunk' ? params.update.content : []))
      .map((content) => (content as { text: string }).text)
      .join('');
}

it('keeps a session running while clients come and go, and closes their connections with the right codes', async () => {
  const { uri, headers } = await open('harbour');
  const session = `${uri}/api/session/mine`;
  expect((await fetch(session)).status).toBe(401);
  expect((await fetch(session, { headers })).status).toBe(404);
  for (let time = 0; time < 2; time += 1)
    expect((await fetch(session, { method: 'POST', headers, body: '{"agentMode":"ACP"}' })).status).toBe(201);
  const connect = async () => {
    const socket = new WebSocket(`${uri.replace('http', 'ws')}/session/mine/connect`, { headers });
    const link = new Link(socket);
    await once(socket, 'open');
    await link.request(0, 'initialize', { protocolVersion: 1, clientCapabilities: {} });
    return link;
  };

  const first = await connect();
  const cwd = workspaces.homeOf('harbour');
  const { sessionId } = await first.request(1, 'session/new', { cwd, mcpServers: [] });
  const gate = gateIn(dir());
  const steps = [{ say: 'Before. ' }, { gate: gate.file }, { say: 'After.' }];
  first.send(2, 'session/prompt', { sessionId, prompt: [{ type: 'text', text: `/script ${JSON.stringify(steps)}` }] });
  await expect.poll(first.text).toBe('Before. ');
  workspaces.setScript({ now: 'cut' });
  expect(await first.closed).toBe(1006);

  const second = await connect();
  const load = { sessionId, cwd, mcpServers: [], _meta: { [REATTACH_MID_TURN_META_KEY]: true } };
  expect(await second.request(2, 'session/load', load)).toHaveProperty('configOptions');
  expect(second.text()).toBe('Before. ');
  gate.open();
  await expect.poll(second.text).toBe('Before. After.');
  // The response to the first connection's prompt must not be sent to the second.
  expect(second.messages.filter(({ id }) => id === 2)).toHaveLength(1);

  const third = await connect();
  expect(await second.closed).toBe(4002);
  third.send(3, 'session/prompt', { sessionId, prompt: [{ type: 'text', text: '/script die' }] });
  expect(await third.closed).toBe(4003);
  expect(await (await fetch(session, { headers })).json()).toEqual({ alive: false });
});

it('wakes up, and runs commands and terminals over SSH', async () => {
  const { uri, headers } = await open('lighthouse');
  const ready = async () => (await fetch(`${uri}/api/startupcompletedz`, { headers })).status;
  expect(await ready()).toBe(503);
  await ask('POST', '/organizations/org_harbor/workspaces/lighthouse:resume');
  expect(await ready()).toBe(200);

  // The server sends first, so the stream must exist before the socket opens.
  const socket = new WebSocket(`${uri.replace('http', 'ws')}/ssh`, { headers });
  const client = new Client().connect({
    sock: createWebSocketStream(socket, { allowHalfOpen: false }),
    username: 'developer',
    authHandler: ['none'],
  });
  await once(client, 'ready');
  const run = (command: string, pty?: { cols: number; rows: number }) =>
    new Promise((resolve, reject) => {
      client.exec(command, pty ? { pty } : {}, (error, channel) => {
        if (error) return reject(error);
        let output = '';
        let status: unknown;
        channel.on('data', (chunk: Buffer) => (output += chunk.toString()));
        channel.on('exit', (code: unknown) => (status = code));
        channel.on('close', () => resolve([status, output]));
        return channel.end();
      });
    });
  expect(await run('printf %s "$HOME"; exit 3')).toEqual([3, workspaces.homeOf('lighthouse')]);
  expect(await run('kill -9 $$')).toEqual([null, '']);
  expect(await run('stty size', { cols: 90, rows: 20 })).toEqual([0, '20 90\r\n']);
  client.end();
  // Its last message is sent in several parts. If the server were stopped before that, the client would report an error.
  await once(client, 'close');
});

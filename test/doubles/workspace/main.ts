// A test double of remote workspaces: the worker's HTTP service, the connections to its sessions,
// and SSH. See the README.
import type { IncomingMessage, ServerResponse } from 'node:http';
import type { Socket } from 'node:net';
import type { Duplex } from 'node:stream';
import { text } from 'node:stream/consumers';
import { type WebSocket, WebSocketServer } from 'ws';
import { announce, httpServer, listen } from '../frame';
import { passGate } from '../harness/gate';
import { AgentSession } from './agentSession';
import { type Refusal, readScript, onImmediateAction } from './script';
import { announceOrigin, readSharedState, workspaces } from './shared';
import { serveSsh } from './sshServer';

const MAX_FRAME_BYTES = 1 << 20;

/** By workspace and name. */
const sessions = new Map<string, AgentSession>();
const firstAsked = new Map<string, number>();
const openGates = new Set<string>();

function isBooting(workspaceId: string): boolean {
  const { bootMs = 0, bootGate } = readScript();
  if (!firstAsked.has(workspaceId)) firstAsked.set(workspaceId, Date.now());
  if (bootGate && !openGates.has(bootGate)) {
    void passGate(bootGate).then(() => openGates.add(bootGate));
    return true;
  }
  return Date.now() - firstAsked.get(workspaceId)! < bootMs;
}

/** Returns why the caller is refused, or undefined if it isn't. */
function refusal(request: IncomingMessage, workspaceId: string, scripted: Refusal | undefined): Refusal | undefined {
  if (scripted !== undefined) return scripted;
  const token = request.headers.authorization?.replace('Bearer ', '') ?? '';
  if (readSharedState().tokens?.[token] !== workspaceId) return 401;
  const isAsleep = workspaces().some(({ id, status }) => id === workspaceId && status !== 'ACTIVE');
  return isAsleep || isBooting(workspaceId) ? 503 : undefined;
}

function parse(request: IncomingMessage): { workspaceId: string; path: string } {
  const [, workspaceId = '', path = ''] = /^\/([^/]*)(.*)$/.exec(request.url ?? '') ?? [];
  return { workspaceId, path };
}

async function serve(request: IncomingMessage, response: ServerResponse): Promise<unknown> {
  const { workspaceId, path } = parse(request);
  const answer = (status: number, json: unknown) =>
    response.writeHead(status, { 'Content-Type': 'application/json' }).end(JSON.stringify(json));
  const body = await text(request);
  const refused = refusal(request, workspaceId, readScript().http);
  if (refused === 'silent') return undefined;
  if (refused === 'down') return request.socket.destroy();
  if (refused !== undefined) return answer(refused, { error: 'not now' });

  if (path === '/api/startupcompletedz') return answer(200, {});
  const name = /^\/api\/session\/([^/]+)$/.exec(path)?.[1];
  if (!name) return answer(404, { error: 'no such route' });
  const key = `${workspaceId}/${decodeURIComponent(name)}`;
  if (request.method === 'POST') {
    if ((JSON.parse(body) as { agentMode?: string }).agentMode !== 'ACP') return answer(400, { error: 'agentMode' });
    if (!sessions.has(key)) sessions.set(key, new AgentSession(workspaceId));
    return answer(201, {});
  }
  const session = sessions.get(key);
  return session ? answer(200, { alive: session.alive }) : answer(404, { error: 'session not found' });
}

const sessionClients = new WebSocketServer({ noServer: true, maxPayload: MAX_FRAME_BYTES });
const sshClients = new WebSocketServer({ noServer: true });
const socketOf = new WeakMap<WebSocket, Duplex>();

function upgrade(request: IncomingMessage, socket: Duplex, head: Buffer): void {
  socket.on('error', () => {});
  const { workspaceId, path } = parse(request);
  const name = /^\/session\/([^/]+)\/connect$/.exec(path)?.[1];
  const session = name && sessions.get(`${workspaceId}/${decodeURIComponent(name)}`);
  const { session: toSession, ssh } = readScript();
  const refused =
    refusal(request, workspaceId, name ? toSession : ssh) ?? (session || path === '/ssh' ? undefined : 404);
  if (refused === 'silent') return;
  if (refused === 'down') return void socket.destroy();
  if (refused !== undefined) return void socket.end(`HTTP/1.1 ${refused} Refused\r\nConnection: close\r\n\r\n`);
  (session ? sessionClients : sshClients).handleUpgrade(request, socket, head, (client) => {
    // The client may break the protocol or the connection.
    client.on('error', () => {});
    socketOf.set(client, socket);
    if (session) session.connect(client);
    else serveSsh(workspaceId, client);
  });
}

onImmediateAction((now) => {
  const act = (client: WebSocket) => {
    if (typeof now === 'number') client.close(now, 'as the script says');
    // A reset is harder to notice than an orderly end.
    else if (now === 'cut') (socketOf.get(client) as Socket).resetAndDestroy();
    else {
      // Stop all traffic in both directions, even the answers to pings.
      client.pause();
      socketOf.get(client)?.cork();
    }
  };
  sessionClients.clients.forEach(act);
  if (typeof now !== 'number') sshClients.clients.forEach(act);
});

const server = httpServer(serve);
server.on('upgrade', upgrade);
const origin = await listen(server);
announceOrigin(origin);
announce(origin);

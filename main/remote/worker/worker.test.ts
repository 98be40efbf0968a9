import http from 'node:http';
import type { AddressInfo } from 'node:net';
import { afterEach, beforeEach, describe, expect, it, vi } from 'vitest';
import { registerLogSink } from '@/main/core/logging';
import { RemoteSessionLostError, RemoteSessionUnreachableError } from '@/main/core/remoteSessionErrors';
import { WorkspaceReadinessPoller } from './readiness';
import { RemoteWorkspaceWorkerApi, workerBase, WorkerApiError } from './workerApi';
import { RemoteWorkspaceWorkerClient } from './workerClient';
import { RemoteWorkspaceWorkerService } from './workerService';

describe('the address of a worker', () => {
  it.each([
    ['pod.example:8443/w1', 'https://pod.example:8443/w1'],
    ['WSS://pod.example/', 'https://pod.example'],
    ['ws://localhost:81/a//?q=1#f', 'http://localhost:81/a'],
    ['http://[::1]:81/', 'http://[::1]:81'],
  ])('%s is %s', (uri, base) => expect(workerBase(uri)).toBe(base));

  it.each([
    ['http://pod.example', "plaintext worker traffic is loopback-only, not 'pod.example'"],
    ['ws://127.0.0.1.example', 'plaintext'],
    ['ftp://pod.example', 'cannot be derived from uri: ftp://pod.example'],
    ['', 'cannot be derived'],
  ])('%s is rejected', (uri, words) => expect(() => workerBase(uri)).toThrow(words));
});

describe('over HTTP', () => {
  let answer: (response: http.ServerResponse) => void;
  let asked: string[];
  let server: http.Server;
  let args: { workspaceUri: string; workspaceId: string; name: string; token: string };
  const clientWaiting = (timeoutMs: number) =>
    new RemoteWorkspaceWorkerClient(new RemoteWorkspaceWorkerApi({ timeoutMs }));
  const client = clientWaiting(60_000);

  beforeEach(async () => {
    asked = [];
    server = http.createServer(async (request, response) => {
      let body = '';
      for await (const chunk of request) body += String(chunk);
      asked.push([request.method, request.url, request.headers.authorization, body].join(' ').trim());
      answer(response);
    });
    await new Promise<void>((resolve) => server.listen(0, '127.0.0.1', resolve));
    const workspaceUri = `ws://127.0.0.1:${(server.address() as AddressInfo).port}/pod`;
    args = { workspaceUri, workspaceId: 'w', name: 'tavrin-a/b', token: 't' };
  });
  afterEach(() => {
    server.closeAllConnections();
    server.close();
  });

  const replies = (status: number, body = '', headers = {}) => {
    answer = (response) => response.writeHead(status, headers).end(body);
  };

  it('creates and reads a session, and checks whether a workspace is ready', async () => {
    replies(201, '{}');
    expect(await client.createSession(args)).toEqual({ name: args.name });
    replies(200, '{"alive":false,"more":1}');
    expect(await client.readSession(args)).toEqual({ alive: false });
    replies(404, 'no such session');
    expect(await client.readSession(args)).toBeNull();
    replies(503);
    expect(await client.probeWorkspaceReady(args.workspaceUri, 't')).toBe(503);
    expect(asked).toEqual([
      'POST /pod/api/session/tavrin-a%2Fb Bearer t {"agentMode":"ACP"}',
      'GET /pod/api/session/tavrin-a%2Fb Bearer t',
      'GET /pod/api/session/tavrin-a%2Fb Bearer t',
      'GET /pod/api/startupcompletedz Bearer t',
    ]);
  });

  it.each<['createSession' | 'readSession', number, string, string]>([
    ['createSession', 200, '{}', 'the worker answered HTTP 200, expected 201'],
    ['createSession', 201, '[]', 'the worker body is no session record'],
    ['createSession', 500, 'x'.repeat(300), `the worker answered HTTP 500 — ${'x'.repeat(200)}`],
    ['readSession', 200, '{"alive":"yes"}', 'the worker body is no session record'],
    ['readSession', 200, '[]', 'the worker body is not a JSON object'],
    ['readSession', 204, '', 'the worker body is not JSON'],
    ['readSession', 502, '', 'the worker answered HTTP 502'],
  ])('%s fails on %i %s', async (call, status, body, message) => {
    replies(status, body);
    await expect(client[call](args)).rejects.toEqual(new WorkerApiError('generic', message));
  });

  it('doesn’t send the token to a redirect', async () => {
    replies(301, '', { Location: '/elsewhere' });
    await expect(client.readSession(args)).rejects.toThrow('the worker answered HTTP 301');
    expect(asked).toHaveLength(1);
  });

  it.each<[string, typeof answer]>([
    ['keeps silent', () => {}],
    ['stops in the middle', (response) => response.writeHead(200).write('{')],
    ['hangs up', (response) => response.destroy()],
    ['hangs up in the middle', (response) => response.writeHead(200).write('{', () => response.destroy())],
  ])('a worker that %s is unreachable', async (_name, behaviour) => {
    answer = behaviour;
    await expect(clientWaiting(300).readSession(args)).rejects.toMatchObject({ kind: 'unreachable' });
  });
});

const silent = () => Promise.reject(new WorkerApiError('unreachable', 'no answer'));
const failing = () => Promise.reject(new WorkerApiError('generic', 'HTTP 500 — inner words'));

describe('a session of the worker', () => {
  beforeEach(() => void vi.useFakeTimers());
  afterEach(() => void vi.useRealTimers());
  const args = { workspaceUri: 'pod', workspaceId: 'w', name: 'tavrin-s1', token: 'secret' };

  it.each<[string, (() => Promise<{ alive: boolean } | null>)[], unknown, number]>([
    ['was created nevertheless', [async () => ({ alive: true })], { name: args.name }, 1],
    ['was not created', [async () => null], { name: args.name }, 2],
    ['was created and has ended', [async () => ({ alive: false })], expect.any(RemoteSessionLostError), 1],
    ['still cannot be reached', [silent], expect.any(RemoteSessionUnreachableError), 1],
  ])('whose first request got no response %s', async (_name, reads, expected, creations) => {
    const createSession = vi.fn(async () => ({ name: args.name })).mockImplementationOnce(silent);
    const service = new RemoteWorkspaceWorkerService({ createSession, readSession: async () => reads[0]!() });
    const outcome = service.createSession(args).catch((error: unknown) => error);
    await vi.advanceTimersByTimeAsync(2000);
    expect(await outcome).toEqual(expected);
    expect(createSession).toHaveBeenCalledTimes(creations);
  });

  it('fails with a message for the user, and logs the details without the token', async () => {
    const records: unknown[] = [];
    const unregister = registerLogSink((record) => records.push(record));
    const service = new RemoteWorkspaceWorkerService({ createSession: failing, readSession: failing });
    const retry = 'Retry — if it keeps failing, check the workspace and reconnect it.';
    await expect(service.createSession(args)).rejects.toThrow(
      `Could not create a session on remote workspace 'w' ${retry}`,
    );
    await expect(service.readSession(args)).rejects.toThrow(
      `Could not read the session on remote workspace 'w' ${retry}`,
    );
    unregister();
    expect(records).toMatchObject([{ sessionId: 's1', workspaceId: 'w' }, { level: 'error' }]);
    expect(JSON.stringify(records)).toContain('inner words');
    expect(JSON.stringify(records)).not.toContain('secret');
  });
});

describe('a booting workspace', () => {
  beforeEach(() => void vi.useFakeTimers());
  afterEach(() => void vi.useRealTimers());

  function waiting(probe: (uri: string) => Promise<number>, signal?: AbortSignal) {
    let addresses = 1;
    const probeWorkspaceReady = vi.fn(probe);
    const workspace = { id: 'w', name: 'W', status: 'ACTIVE' } as const;
    const locate = async () => ({ workspace: { ...workspace, uri: `pod ${addresses++}` }, token: 't' });
    const args = { workspaceId: 'w', locate, sessionId: 's', signal };
    const ready = new WorkspaceReadinessPoller({ probeWorkspaceReady }).waitForReady(args).then(
      () => 'ready',
      (error: unknown) => error,
    );
    return { probeWorkspaceReady, ready };
  }

  it('is awaited, whether it rejects requests or doesn’t respond', async () => {
    const answers = [async () => 401, silent, async () => 204];
    const { probeWorkspaceReady, ready } = waiting(() => answers.shift()!());
    await vi.advanceTimersByTimeAsync(4000);
    expect(await ready).toBe('ready');
    expect(probeWorkspaceReady).toHaveBeenCalledTimes(3);
  });

  it('is found at its new address if it is restarted', async () => {
    const { ready } = waiting(async (uri) => (uri === 'pod 2' ? 204 : silent()));
    await vi.advanceTimersByTimeAsync(30_000);
    expect(await ready).toBe('ready');
  });

  it.each<[string, () => Promise<number>, string]>([
    ['that never answers', silent, 'in 10 minutes — the'],
    ['that keeps refusing', async () => 503, 'in 10 minutes (last probe answered 503) — the'],
  ])('%s is given up', async (_name, probe, words) => {
    const { ready } = waiting(probe);
    await vi.advanceTimersByTimeAsync(10 * 60_000);
    expect(await ready).toMatchObject({
      name: 'RemoteSessionNotReadyError',
      message: expect.stringContaining(words) as string,
    });
  });

  it('is not awaited at an invalid address or after a stop', async () => {
    expect(await waiting(failing).ready).toBeInstanceOf(WorkerApiError);
    const stop = new AbortController();
    const { ready } = waiting(silent, stop.signal);
    await vi.advanceTimersByTimeAsync(1000);
    stop.abort('stopped');
    expect(await ready).toBe('stopped');
    expect(vi.getTimerCount()).toBe(0);
  });
});

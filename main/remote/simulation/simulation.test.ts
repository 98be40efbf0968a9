// Tests the doubles that replace external services if an environment variable is set.
import { existsSync, writeFileSync } from 'node:fs';
import path from 'node:path';
import { afterEach, beforeEach, expect, it, vi } from 'vitest';
import { atomicWriteFileSync } from '@/main/core/atomicWrite';
import { EXT_COMPACT_ABORT_METHOD, EXT_COMPACT_METHOD, EXT_SET_SESSION_TITLE_METHOD } from '@/shared/acp/vendor';
import { readJsonLines } from '@/test/support/jsonLines';
import { useTempDir } from '@/test/support/tempDir';
import { constantCredentialSource, CREDENTIAL_SOURCE_ENV } from '../api/credentialSources';
import { NorvexApiClient } from '../api/norvexApiClient';
import { RemoteWorkspaceWorkerApi } from '../worker/workerApi';
import { RemoteWorkspaceWorkerClient } from '../worker/workerClient';
import type { FakeWorkerSocket } from './fakeWorkerSocket';
import { flushJournal } from './journal';
import { simulatedNorvexApi, simulatedWorkspaces } from './install';

/**
 * Drives the doubles through the application's own clients, with a control file in a temporary
 * folder. Each test gets a fresh control file, named by both environment variables, and changes it
 * to steer the doubles while they run. The journals written next to it then show what was sent, in
 * order.
 */
const dir = useTempDir();
let control: string;

function setControl(fields: object = {}): void {
  // Each call replaces the whole file, so `setControl()` without arguments also releases every
  // gate.
  const whole = { workspaceHome: path.join(dir(), 'home'), reachable: true, stepDelayMs: 0, ...fields };
  // Write the file in one step, because a command that waits at a gate reads it repeatedly.
  atomicWriteFileSync(control, JSON.stringify(whole));
}

beforeEach(() => {
  control = path.join(dir(), 'control.json');
  setControl();
  vi.stubEnv('VEXEL_TEST_NORVEX_API_CONTROL', control);
  vi.stubEnv('VEXEL_TEST_REMOTE_SESSION_LIFECYCLE_CONTROL', control);
});
afterEach(() => void vi.unstubAllEnvs());

it('is inactive in a packaged build or without a control file', () => {
  // Both variables are set at this point, so only the packaged flag can turn the doubles off.
  expect([simulatedNorvexApi(true), simulatedWorkspaces(true)]).toEqual([undefined, undefined]);
  vi.stubEnv('VEXEL_TEST_NORVEX_API_CONTROL', '');
  vi.stubEnv('VEXEL_TEST_REMOTE_SESSION_LIFECYCLE_CONTROL', '');
  expect([simulatedNorvexApi(), simulatedWorkspaces()]).toEqual([undefined, undefined]);
});

it('responds to web API requests from the control file, and records them', async () => {
  const credentials = constantCredentialSource('mine', CREDENTIAL_SOURCE_ENV);
  const client = new NorvexApiClient({ credentials, transport: simulatedNorvexApi() });
  // The web API double reads only `responses`, so the fields for workspaces can be left out.
  writeFileSync(control, JSON.stringify({ responses: { 'GET /v1/me': { id: 'robin' } } }));
  expect(await client.readJson('/v1/me?full=1')).toEqual({ id: 'robin' });
  await expect(client.readJson('/v1/you')).rejects.toMatchObject({
    kind: 'http',
    status: 500,
    details: { error: 'Unexpected Norvex API stub request: GET /v1/you' },
  });
  // With unfinished JSON the transport throws instead of responding, which the client reports as
  // `unreachable` and not as an HTTP error.
  writeFileSync(control, '{');
  await expect(client.readJson('/v1/me')).rejects.toMatchObject({ kind: 'unreachable' });
  // The third request is listed although its control file was broken, and the paths have no query.
  expect(readJsonLines(`${control}.requests.ndjson`)).toEqual(
    ['/v1/me', '/v1/you', '/v1/me'].map((asked) => ({ method: 'GET', path: asked })),
  );
});

// The cases are a gate that isn't a boolean, a gate name that doesn't exist, and a home folder
// that isn't an absolute path.
it.each([{ gates: { cloning: 'yes' } }, { gates: { resting: true } }, { workspaceHome: 'home' }])(
  'rejects the control file %j',
  async (fields) => {
    setControl(fields);
    const { exec } = simulatedWorkspaces()!;
    await expect(exec('harbour', ['true'])).rejects.toThrow('Remote-session lifecycle stub control is malformed.');
  },
);

it('runs commands in the home folder, and blocks those of a gate until it is released', async () => {
  const { exec } = simulatedWorkspaces()!;
  // The shell expands `$HOME` itself, so the output shows the environment that the command
  // received.
  expect(await exec('harbour', ['sh', '-c', 'printf %s "$HOME"; exit 3'])).toEqual({
    exitCode: 3,
    stdout: path.join(dir(), 'home'),
    stderr: '',
  });
  // A program that can't be started gives a result without `exitCode`, not a rejection.
  expect(await exec('harbour', ['no-such-program'])).toEqual({ stdout: '', stderr: '' });

  setControl({ gates: { cloning: true } });
  const target = path.join(dir(), 'clone');
  // The options before `clone` check that the gate is found behind both `-c` and `-C`.
  const clone = exec('harbour', ['git', '-c', 'gc.auto=0', '-C', dir(), 'clone', '/nowhere', target]);
  // Other commands are not blocked.
  expect((await exec('harbour', ['git', 'init', '--quiet', 'shop'])).exitCode).toBe(0);
  // The relative name `shop` ends up in the home folder because commands start there.
  expect(existsSync(path.join(dir(), 'home/shop/.git'))).toBe(true);
  // The plain value wins the race only if the clone hasn't settled yet.
  expect(await Promise.race([clone, 'held'])).toBe('held');
  setControl();
  // Git exits with 128 on a fatal error, here because `/nowhere` can't be cloned. This shows that
  // the command really ran after the release.
  expect((await clone).exitCode).toBe(128);

  setControl({ reachable: false });
  await expect(exec('harbour', ['true'])).rejects.toThrow('The remote workspace is unreachable.');
  // The five are `sh`, the missing program, `clone`, `init` and the final `true`, which was
  // recorded although the workspace was unreachable.
  expect(readJsonLines(`${control}.commands.ndjson`)).toHaveLength(5);
});

it('stores the worker’s sessions', async () => {
  const worker = new RemoteWorkspaceWorkerClient(
    new RemoteWorkspaceWorkerApi({ transport: simulatedWorkspaces()!.transport }),
  );
  const of = (name: string) => ({ workspaceUri: 'harbour.example', workspaceId: 'harbour', name, token: 't' });
  expect(await worker.readSession(of('a b'))).toBeNull();
  // The sessions are created concurrently, so the reads below would reveal one that got lost. The
  // name with a space has to survive its way through the URL.
  await Promise.all(['a b', 'c', 'd'].map((name) => worker.createSession(of(name))));
  for (const name of ['a b', 'c', 'd']) expect(await worker.readSession(of(name))).toEqual({ alive: true });
  setControl({ reachable: false });
  await expect(worker.readSession(of('c'))).rejects.toMatchObject({ kind: 'unreachable' });
});

interface Message {
  id?: number;
  method?: string;
  params?: { kind?: string; update?: { sessionUpdate: string } };
  result?: unknown;
}

it('responds as an agent over simulated sockets', async () => {
  const connect = await simulatedWorkspaces()!.webSocketFactory;
  const dial = async () => {
    const socket = connect('wss://harbour.example/session/tavrin-1/connect', {}) as FakeWorkerSocket;
    const messages: Message[] = [];
    // Parsing each event separately works because the agent sends one complete message at a time.
    socket.onmessage = ({ data }) => void messages.push(JSON.parse(data as string));
    // Nothing is awaited between connecting and setting this handler, so an open event that is
    // queued as a microtask can't be missed.
    await new Promise<void>((resolve) => (socket.onopen = resolve));
    const send = (id: number, method: string, params: object = {}) =>
      socket.send(`${JSON.stringify({ id, method, params: { sessionId: 'acp-tavrin-1', ...params } })}\n`);
    const answerTo = async (id: number) => {
      // Responses arrive after `send` has returned, so the test polls for the id.
      await expect.poll(() => messages.some((message) => message.id === id)).toBe(true);
      return messages.find((message) => message.id === id)!.result;
    };
    return { socket, messages, send, answerTo };
  };

  const first = await dial();
  first.send(1, 'session/new');
  expect(await first.answerTo(1)).toMatchObject({ sessionId: 'acp-tavrin-1' });
  first.send(2, 'session/prompt');
  await first.answerTo(2);
  // The slice drops the response to `session/new`. Responses are shown by id and notifications by
  // update type, which makes the order visible: usage, reply chunk, then response 2.
  expect(first.messages.slice(1).map(({ id, params }) => id ?? params?.update?.sessionUpdate)).toEqual([
    'usage_update',
    'agent_message_chunk',
    2,
  ]);

  // The gate must be closed before request 3, so that it is still pending when 4 and 5 arrive.
  // Request 4 is therefore refused, and 5 ends 3.
  setControl({ gates: { compacting: true } });
  first.send(3, EXT_COMPACT_METHOD);
  first.send(4, EXT_COMPACT_METHOD);
  expect(await first.answerTo(4)).toEqual({ status: 'failed' });
  first.send(5, EXT_COMPACT_ABORT_METHOD);
  expect([await first.answerTo(3), await first.answerTo(5)]).toEqual([{ status: 'cancelled' }, { status: 'aborted' }]);
  setControl();
  first.send(6, EXT_COMPACT_METHOD);
  expect(await first.answerTo(6)).toEqual({ status: 'completed' });

  first.send(7, EXT_SET_SESSION_TITLE_METHOD, { title: 'Mine' });
  // Wait until the title is stored, because the socket is closed next.
  await first.answerTo(7);
  expect(() => first.socket.close(1001)).toThrow('InvalidAccessError: invalid close code 1001');
  const closes: number[] = [];
  first.socket.onclose = ({ code }) => void closes.push(code);
  first.socket.close(1000, 'client closed');
  // `terminate` emits its close event immediately, before a confirmation of the close with code
  // 1000 could run. Only 1006 is therefore delivered.
  first.socket.terminate();

  const second = await dial();
  second.send(1, 'session/load');
  await second.answerTo(1);
  // The title was set over the first socket, so it must be kept outside that socket's agent. It
  // comes last because it follows the response to the load.
  expect(second.messages.at(-1)?.params?.update).toEqual({ sessionUpdate: 'session_info_update', title: 'Mine' });
  expect(closes).toEqual([1006]);
  // Records are written in the background, so reading the file earlier could miss the last ones.
  await flushJournal();
  // The last entry is the repeated title. The updates sent during the prompt are not expected
  // here.
  expect(readJsonLines<Message>(`${control}.acp.ndjson`).map(({ method }) => method)).toEqual([
    'session/new',
    'session/prompt',
    EXT_COMPACT_METHOD,
    EXT_COMPACT_METHOD,
    EXT_COMPACT_ABORT_METHOD,
    EXT_COMPACT_METHOD,
    EXT_SET_SESSION_TITLE_METHOD,
    'session/load',
    'session/update',
  ]);
});

import { beforeEach, expect, it, vi } from 'vitest';
import {
  RemoteSessionError,
  RemoteSessionTakenOverError,
  RemoteWorkspaceSuspendedError,
} from '@/main/core/remoteSessionErrors';
import { RemoteAcpProvider } from '@/main/sessionProvider/client/remoteAcpProvider';
import { buildSessionState } from '@/main/sessionProvider/handler/sessionState';
import type { SessionCallbacks } from '@/main/sessionProvider/types';
import { newSessionRecord } from '@/main/sessions/sessionRecord';
import type { RemoteWorkspaceStatus } from '@/shared/types/remoteWorkspaces';
import type { Session } from '@/shared/types/session';
import type { CloseRecord } from '../worker/workerStream';
import { type AttachOutcome, RemoteSessionAttachService } from './remoteSessionAttach';

/** A fake connection to a session, with the events that the remote side can cause. */
interface Link {
  attempt: number;
  end(close: CloseRecord): void;
  close: ReturnType<typeof vi.fn>;
}

const session = newSessionRecord({ scope: 'code', environment: { kind: 'remote', workspaceId: 'ws-1' } });
let record: Session | null;
let links: Link[];
let ended: Error[];
let published: unknown[];
let status: RemoteWorkspaceStatus;
/** These run first when the service waits for the workspace, or connects. */
let boot: (signal?: AbortSignal) => Promise<void>;
let beforeDial: (attempt: number) => Promise<void>;
let service: RemoteSessionAttachService;

beforeEach(() => {
  vi.spyOn(console, 'error').mockImplementation(() => {});
  record = session;
  links = [];
  ended = [];
  published = [];
  status = 'ACTIVE';
  boot = async () => {};
  beforeDial = async () => {};
  const callbacks = {
    onConfigOptionUpdate: (id: string) => published.push(id),
    onSubagentDisconnected: () => {},
    onExtNotification: () => {},
  } as unknown as SessionCallbacks;
  service = new RemoteSessionAttachService({
    account: { getCurrentOrganization: async () => ({ id: 'org', name: 'Org' }) },
    workspaces: {
      resumeWorkspace: async () => void (status = 'ACTIVE'),
      getRemoteWorkspace: async () => ({ id: 'ws-1', name: 'One', uri: 'https://ws-1.test', status }),
      exchangeWorkspaceToken: async () => ({ token: 't' }),
    },
    readiness: {
      async waitForReady({ locate, signal }) {
        const legs = await locate();
        await boot(signal);
        return legs;
      },
    },
    sessionStore: { get: async () => record },
    createRemoteAcpProvider: () => new RemoteAcpProvider(callbacks),
    async dial({ attempt }) {
      await beforeDial(attempt);
      let end!: Link['end'];
      const closed = new Promise<CloseRecord>((resolve) => (end = resolve));
      const close = vi.fn();
      links.push({ attempt, end, close });
      return {
        state: buildSessionState('acp-1', { configOptions: [] }, '/home/dev', session.id),
        supervisorConnection: { closed, close },
      };
    },
    onConnected: () => {},
    onFailure: (_session, error) => ended.push(error),
  });
});

const attach = (isRequested = true) => service.attach(session, 'ws-1', isRequested);

it('uses one connection for simultaneous and later calls', async () => {
  const [first, second] = await Promise.all([attach(), attach()]);
  expect(first).toMatchObject({ kind: 'attached', state: { acpSessionId: 'acp-1', id: session.id } });
  expect(second).toEqual(first);
  expect(await attach()).toEqual(first);
  expect(links).toHaveLength(1);
});

it('ends without an error when it is stopped, and shares the next connection among waiting callers', async () => {
  await attach();
  service.stopSession(session.id);
  const waiting = [attach(), attach()];
  expect((await Promise.all(waiting)).map(({ kind }) => kind)).toEqual(['attached', 'attached']);
  expect(links.map(({ close }) => close.mock.calls.length > 0)).toEqual([true, false]);
  expect(ended).toEqual([]);
});

it.each<[string, (stop: () => void) => void]>([
  [
    'boots',
    (stop) =>
      (boot = (signal) =>
        new Promise((_, reject) => {
          signal!.addEventListener('abort', () => reject(signal!.reason as Error));
          stop();
        })),
  ],
  ['is being connected', (stop) => (beforeDial = async () => stop())],
  [
    'is being reconnected',
    (stop) =>
      (beforeDial = async () => {
        setImmediate(stop);
        throw new Error('not yet');
      }),
  ],
])('refuses if it is stopped while the workspace %s, and leaves no connection open', async (_, arrange) => {
  arrange(() => service.stopAll());
  const refusal = new RemoteSessionError('the attach was stopped before it connected');
  expect(await attach()).toEqual({ kind: 'refused', refusal });
  expect(links.every(({ close }) => close.mock.calls.length > 0)).toBe(true);
  boot = beforeDial = async () => {};
  expect((await attach()).kind).toBe('attached');
  expect(ended).toEqual([]);
});

it('doesn’t connect a session that was deleted while it was starting', async () => {
  record = null;
  expect(await attach()).toMatchObject({ kind: 'refused' });
  expect(links).toEqual([]);
});

it('reconnects after a drop, publishes the options of the reloaded session, and reports the final end once', async () => {
  vi.useFakeTimers();
  try {
    const outcome = await attach();
    links[0]!.end({ code: 1006, reason: '' });
    await vi.advanceTimersByTimeAsync(1000);
    expect(links.map(({ attempt }) => attempt)).toEqual([1, 2]);
    expect(published).toEqual(['acp-1']);
    expect(await attach()).toEqual(outcome);

    const error = new RemoteSessionTakenOverError('taken');
    links[1]!.end({ code: 4002, reason: '', error });
    await vi.advanceTimersByTimeAsync(60_000);
    expect(ended).toEqual([error]);
    expect(links).toHaveLength(2);
    // The next prompt takes control of the session again.
    expect((await attach()).kind).toBe('attached');
    expect(links).toHaveLength(3);
  } finally {
    vi.useRealTimers();
  }
});

it('leaves a suspended workspace alone until the user needs it, and mentions that only if the agent worked', async () => {
  vi.useFakeTimers();
  try {
    const suspend = async () => {
      status = 'SUSPENDED';
      links.at(-1)!.end({ code: 1006, reason: '' });
      await vi.advanceTimersByTimeAsync(3_600_000);
    };
    await attach();
    await suspend();
    expect([links.length, status, ended]).toEqual([1, 'SUSPENDED', []]);
    expect((await attach(false)).kind).toBe('refused');
    expect([links.length, status, ended]).toEqual([1, 'SUSPENDED', []]);
    // The user's request comes while the page is still being reloaded.
    void attach(false);
    const outcome = await attach();
    expect([links.length, status]).toEqual([2, 'ACTIVE']);
    const { provider } = outcome as Extract<AttachOutcome, { kind: 'attached' }>;
    provider.attachSessionStream('acp-1', {});
    provider.continueTurn({ acpSessionId: 'acp-1', cwd: '/home/dev' }, true);
    await suspend();
    expect(ended).toEqual([expect.any(RemoteWorkspaceSuspendedError)]);
  } finally {
    vi.useRealTimers();
  }
});

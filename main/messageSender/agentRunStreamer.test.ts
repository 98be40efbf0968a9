import { afterEach, beforeEach, describe, expect, it, onTestFinished, vi } from 'vitest';
import type { MainEvent } from '@/bridge/events';
import type { TurnStatus } from '@/main/orchestration/sessionStatusPolicy';
import { PageMessenger } from '@/main/orchestration/pageMessenger';
import type { AcpHandler } from '@/main/sessionProvider/handler/acpHandler';
import type { RestartGate } from '@/main/sessionProvider/handler/restartGate';
import { markAppQuitting, resetAppQuitting } from '@/main/core/quitting';
import type { StreamCallbacks } from '@/main/sessionProvider/types';
import { newSessionRecord } from '@/main/sessions/sessionRecord';
import type { SessionStore } from '@/main/sessions/sessionStore';
import { AgentRunStreamer, UNANNOUNCED_RUN_IDLE_MS } from './agentRunStreamer';
import { Steers } from './steers';

let events: MainEvent[];
let steers: Steers;
let closed: (sessionId: string, acpSessionId?: string) => void;
let releaseRun: () => void;
let isPromptAnnounced: boolean;
let isRemote: boolean;
let isWaitingForUser: boolean;
let isStopped: boolean;
let streamer: AgentRunStreamer;
const updateWaitingSteers = vi.fn(async () => null);
const forgetSteers = vi.fn();
const steer = vi.fn(async (_sessionId: string, _text: string) => ({ status: 'injected' }));
const status = {
  sendAccepted: vi.fn(async () => {}),
  turnCompleted: vi.fn(async () => {}),
  turnAborted: vi.fn(async () => {}),
  turnErrored: vi.fn(async () => {}),
  sessionClosed: vi.fn(async () => {}),
  backgroundTaskUpdated: vi.fn(async () => {}),
  hasBackgroundTask: (_: string, toolCallId: string) => toolCallId === 'handed off',
  backgroundWork: vi.fn(() => ({ toolCallIds: [] as string[], isCompacting: false })),
};

beforeEach(() => {
  vi.clearAllMocks();
  events = [];
  isPromptAnnounced = false;
  isRemote = false;
  isWaitingForUser = false;
  isStopped = false;
  const pageMessenger = new PageMessenger();
  pageMessenger.setEmitter((event) => events.push(event));
  const acpHandler: Partial<AcpHandler> = {
    onSessionClosed: (listener) => (closed = listener),
    getSessionState: () => null,
    isRemoteSession: () => isRemote,
    isWaitingForUser: () => isWaitingForUser,
    restartGate: {
      hold: () => () => new Promise<void>((resolve) => (releaseRun = resolve)),
    } as Partial<RestartGate> as RestartGate,
    cancelTurn: async () => void (isStopped = true),
    isStopped: () => isStopped,
    steer,
    forgetSteers,
  };
  const deps = {
    pageMessenger,
    sessionStore: { updateWaitingSteers } as Partial<SessionStore> as SessionStore,
    acpHandler: acpHandler as AcpHandler,
  };
  steers = new Steers(deps, { isStreaming: (id) => streamer.isStreaming(id), turnOf: () => undefined });
  streamer = new AgentRunStreamer({
    ...deps,
    steers,
    sessionStatusPolicy: status as unknown as TurnStatus,
    pendingSends: { isAnnounced: () => isPromptAnnounced },
  });
});

const types = () => events.map(({ type }) => type);
const settled = () => new Promise((resolve) => setImmediate(resolve));

it('reports the end of a turn after a pending restart, unless a new prompt has begun in the meantime', async () => {
  for (const begun of [false, true]) {
    events = [];
    isPromptAnnounced = begun;
    streamer.onRunStart('s', 'acp', 'background-task-complete');
    streamer.onRunEnd('s', 'error');
    await settled();
    expect(types()).toEqual(['streamStart', 'backgroundRunStarted', 'streamEnd']);
    releaseRun();
    await settled();
    expect(types().includes('agentDone')).toBe(!begun);
  }
  expect(status.turnErrored).toHaveBeenCalledTimes(2);
});

it('begins no new turn for an update of an earlier call, whether that call ran in the background or was stopped', () => {
  const callbacks = streamer.buildSessionCallbacks('s', 'acp');
  callbacks.onToolCallUpdate?.('handed off', { status: 'completed', content: 'done' });
  expect(types()).toEqual(['toolCallUpdate']);
  callbacks.onToolCallUpdate?.('stopped', { status: 'failed' });
  expect(types()).toEqual(['toolCallUpdate']);
  callbacks.onToolCall?.('new', {});
  expect(types()).toEqual(['toolCallUpdate', 'streamStart', 'toolCall']);
});

it('begins no turn for a thought or call right after a stop, but does for a later one, even if unannounced', async () => {
  const { onToolCall, onThinkToken } = streamer.buildSessionCallbacks('s', 'acp');
  onToolCall?.('one', {});
  void streamer.cancel('s');
  await settled();
  onThinkToken?.('late', 'm');
  onToolCall?.('late', {});
  expect(streamer.isStreaming('s')).toBe(false);
  expect(types()).not.toContain('thinkToken');
  isStopped = false;
  onToolCall?.('two', {});
  expect(streamer.isStreaming('s')).toBe(true);
  expect(events.flatMap((event) => (event.type === 'toolCall' ? event.toolCallId : []))).toEqual(['one', 'two']);
});

it('adds what the agent is writing to the conversation, until its log contains it', async () => {
  const session = newSessionRecord({ id: 's', messages: [{ role: 'user', content: 'Go' }] });
  const texts = () => streamer.withReply(session).messages.map(({ content }) => content);
  const { onToken } = streamer.buildSessionCallbacks('s', 'acp');
  onToken?.('First', 'a');
  onToken?.('One', 'b');
  onToken?.(' two', 'b');
  expect(texts()).toEqual(['Go', 'One two']);
  streamer.onRunEnd('s');
  expect(texts()).toEqual(['Go']);
});

describe('a turn that the agent has not announced', () => {
  let callbacks: StreamCallbacks;
  const wait = (ms = UNANNOUNCED_RUN_IDLE_MS) => vi.advanceTimersByTime(ms);

  beforeEach(() => {
    vi.useFakeTimers();
    callbacks = streamer.buildSessionCallbacks('s', 'acp');
  });
  afterEach(() => void vi.useRealTimers());

  it('ends when the agent is quiet, and the next words begin another one', () => {
    callbacks.onToken?.('Late', 'm');
    wait(UNANNOUNCED_RUN_IDLE_MS - 1);
    callbacks.onThinkToken?.('words', 'm');
    wait(UNANNOUNCED_RUN_IDLE_MS - 1);
    expect(streamer.isStreaming('s')).toBe(true);
    wait(1);
    expect(streamer.isStreaming('s')).toBe(false);
    callbacks.onToken?.('More', 'm');
    expect(types()).toEqual([
      'streamStart',
      'streamToken',
      'thinkToken',
      'thinkDone',
      'streamEnd',
      'streamStart',
      'streamToken',
    ]);
  });

  it.each<[string, () => unknown, () => void]>([
    [
      'a call is running',
      () => callbacks.onToolCall?.('one', {}),
      () => callbacks.onToolCallUpdate?.('one', { handoff: true }),
    ],
    ['a steer waits', () => steers.send('s', 'Left'), () => callbacks.onUserToken?.('Left')],
    ['the user has to answer', () => (isWaitingForUser = true), () => (isWaitingForUser = false)],
    [
      'the conversation is being compacted',
      () => status.backgroundWork.mockReturnValue({ toolCallIds: [], isCompacting: true }),
      () => status.backgroundWork.mockReturnValue({ toolCallIds: [], isCompacting: false }),
    ],
  ])('continues as long as %s, and for a moment afterwards', async (_case, begin, end) => {
    callbacks.onToken?.('Late', 'm');
    await begin();
    wait(3 * UNANNOUNCED_RUN_IDLE_MS - 1);
    end();
    wait(UNANNOUNCED_RUN_IDLE_MS - 1);
    expect(streamer.isStreaming('s')).toBe(true);
    wait(UNANNOUNCED_RUN_IDLE_MS + 1);
    expect(streamer.isStreaming('s')).toBe(false);
  });

  it('does not wait for a steer that was meant for an earlier turn, because the agent may have discarded it', async () => {
    callbacks.onToken?.('Early', 'm');
    let accept = (_result: { status: string }) => {};
    steer.mockReturnValueOnce(new Promise((resolve) => (accept = resolve)));
    const sent = steers.send('s', 'Left');
    streamer.onRunEnd('s');
    callbacks.onToken?.('Late', 'm');
    accept({ status: 'injected' });
    await sent;
    expect(types()).not.toContain('steerQueueDropped');
    wait();
    expect(streamer.isStreaming('s')).toBe(false);
    expect(events).toContainEqual({ type: 'steerQueueDropped', sessionId: 's', steering: ['Left'], attachments: [] });
  });

  it('does not end by itself if the agent announces it after all, or works in a remote workspace', () => {
    callbacks.onToken?.('Late', 'm');
    streamer.onRunStart('s', 'acp');
    callbacks.onToken?.('words', 'm');
    wait();
    expect(streamer.isStreaming('s')).toBe(true);
    streamer.onRunEnd('s');
    isRemote = true;
    callbacks.onToken?.('More', 'm');
    wait();
    expect(streamer.isStreaming('s')).toBe(true);
  });
});

it('keeps a turn when an earlier conversation of its session is closed', () => {
  streamer.onRunStart('s', 'acp');
  closed('s', 'an older one');
  expect([streamer.isStreaming('s'), status.sessionClosed.mock.calls.length]).toEqual([true, 0]);
  closed('s');
  expect([
    streamer.isStreaming('s'),
    status.turnAborted.mock.calls.length,
    status.sessionClosed.mock.calls.length,
  ]).toEqual([false, 1, 1]);
});

it('reports background work as ended when its session is closed', () => {
  status.backgroundWork.mockReturnValueOnce({ toolCallIds: ['handed off'], isCompacting: true });
  closed('s');
  expect(events).toMatchObject([
    { type: 'toolCallUpdate', toolCallId: 'handed off', status: 'failed' },
    { type: 'agentActivity', event: { kind: 'compaction_end', errorMessage: expect.any(String) } },
  ]);
});

describe('a steer into an unprompted turn', () => {
  const dropped = () => events.flatMap((event) => (event.type === 'steerQueueDropped' ? event.steering : []));

  it('is returned at the end only if the agent has not picked it up, whatever the order of the notifications', async () => {
    streamer.onRunStart('s', 'acp');
    const { onUserToken } = streamer.buildSessionCallbacks('s', 'acp');
    steer.mockRejectedValueOnce(new Error('Not connected.'));
    await expect(steers.send('s', 'early')).rejects.toThrow('Not connected.');
    const early = steers.send('s', 'early');
    onUserToken?.('early');
    for (const sent of [early, steers.send('s', 'late'), steers.send('s', 'never')]) await sent;
    onUserToken?.('late');
    streamer.onRunEnd('s', 'end_turn');
    expect(dropped()).toEqual(['never']);
    // Otherwise, the agent would still use it.
    expect(forgetSteers.mock.calls).toEqual([['s']]);
  });

  it('stays stored when the application exits, because a remote agent may still pick it up', async () => {
    onTestFinished(resetAppQuitting);
    isRemote = true;
    streamer.onRunStart('s', 'acp');
    await steers.send('s', 'Mind the tide');
    markAppQuitting();
    closed('s');
    expect(dropped()).toEqual([]);
    expect(updateWaitingSteers.mock.calls).toEqual([['s', ['Mind the tide'], []]]);
  });
});

// Checks the order of the events that the page receives when the user clicks faster than conversations load.
import { beforeEach, describe, expect, it, vi } from 'vitest';
import type { Emit, MainEvent } from '@/bridge/events';
import { ProjectStore } from '@/main/sessions/projectStore';
import type { RemoteExec } from '@/main/sessions/remoteTranscript';
import { SessionStore } from '@/main/sessions/sessionStore';
import { UnsentPrompts } from '@/main/sessions/unsentPrompts';
import { BASH_BACKGROUND_SETTLE } from '@/shared/acp/sessionLog';
import type { Session } from '@/shared/types/session';
import { useTempDir } from '@/test/support/tempDir';
import { subscribeToSessionMetaChanges } from './sessionLists';
import { SessionManager } from './sessionManager';
import { createSessionStatusPolicy, type SessionStatusPolicy } from './sessionStatusPolicy';
import { SessionSwitchService } from './sessionSwitch';

const dir = useTempDir();
let events: MainEvent[];
let sessionStore: SessionStore;
let sessionManager: SessionManager;
let sessionSwitch: SessionSwitchService;
let services: {
  emit: Emit;
  sessionManager: SessionManager;
  sessionStore: SessionStore;
  messageSender: typeof messageSender;
};
let ids: string[];
let unsentPrompts: UnsentPrompts;
let sessionStatusPolicy: SessionStatusPolicy;
const endCompaction = vi.fn();
let remoteShell: RemoteExec;
/** Answers the command with which the application reads a log in the workspace. */
let answer: (log: string) => void;

const messageSender = {
  streamingSessionIds: [],
  busySessionIds: [],
  isOpen: () => false,
  withRunningTurn: (session: Session) => session,
  latestChoices: () => ({}),
  isBusy: () => false,
  isStreaming: () => false,
  connect: async (_session: Session, _isRequested: boolean) => false,
  steers: { recover: (_session: Session) => {}, show: () => {} },
  getOpenToolCallMessages: () => [],
  getPendingApprovalMessages: () => [],
  getPendingElicitationMessages: () => [],
  getPendingSubagentMessages: () => [],
};

beforeEach(async () => {
  events = [];
  sessionStore = new SessionStore(dir(), new ProjectStore(`${dir()}/_projects.json`));
  unsentPrompts = new UnsentPrompts(`${dir()}/_unsent`);
  sessionManager = new SessionManager(sessionStore, { get: () => undefined, set: async () => {} }, unsentPrompts);
  const emit = (event: MainEvent) => void events.push(event);
  services = { emit, sessionManager, sessionStore, messageSender };
  const unwritten = async () => null;
  sessionStatusPolicy = createSessionStatusPolicy({
    updateStatus: unwritten,
    clearNeedsInput: unwritten,
  });
  endCompaction.mockClear();
  const log = new Promise<string>((resolve) => (answer = resolve));
  remoteShell = { exec: async () => ({ exitCode: 0, stdout: await log, stderr: '' }) };
  sessionSwitch = new SessionSwitchService({
    ...services,
    unsentPrompts,
    sessionStatusPolicy,
    endCompaction,
    remoteShell,
    repeatStartProgress: () => {},
    prewarm: async () => null,
  });
  ids = [];
  for (const title of ['first', 'second', 'third'])
    ids.push((await sessionStore.createSession({ scope: 'chat', title })).id);
});

const shown = () =>
  events.flatMap((event) => {
    if (event.type === 'loadMessages') return [`loadMessages ${ids.indexOf(event.sessionId)}`];
    return event.type === 'tabState' ? [`tabState ${event.activeSessionId && ids.indexOf(event.activeSessionId)}`] : [];
  });

it('shows one conversation after the other', async () => {
  await Promise.all([sessionSwitch.switch(ids[0]!), sessionSwitch.switch(ids[1]!), sessionSwitch.pull('chat')]);
  expect(shown()).toEqual([
    'tabState 0',
    'loadMessages 0',
    'tabState 1',
    'loadMessages 1',
    'loadMessages 1',
    'tabState 1',
  ]);
});

it('does not let an earlier click replace a new chat', async () => {
  const clicks = [sessionSwitch.switch(ids[0]!), sessionSwitch.switch(ids[1]!)];
  await Promise.resolve();
  sessionManager.startNewChat('chat');
  await Promise.all(clicks);
  expect(sessionManager.activeSessionId).toBeUndefined();
  expect(shown().filter((line) => line.startsWith('tabState'))).toEqual(['tabState null', 'tabState null']);
});

it('opens a session that took long to create, unless the user has opened something else', async () => {
  const [first, second, third] = ids as [string, string, string];
  const { activeScope } = sessionManager;
  let requestedAt = performance.now();
  await sessionSwitch.switch(second);
  await sessionSwitch.switch(first, requestedAt);
  expect(sessionManager.activeSessionId).toBe(second);

  requestedAt = performance.now();
  sessionManager.setActiveScope('code');
  await sessionSwitch.switch(third, requestedAt);
  expect([sessionManager.activeScope, sessionManager.activeSessionIdForScope('chat')]).toEqual(['code', third]);

  sessionManager.setActiveScope(activeScope);
  requestedAt = performance.now();
  sessionManager.startNewChat('chat');
  await sessionSwitch.switch(first, requestedAt);
  expect(sessionManager.activeSessionId).toBeUndefined();
});

it('tells a page that has just loaded when a running compaction has begun, and when its turn has ended', async () => {
  await sessionStatusPolicy.compactionStarted(ids[1]!, 'threshold');
  await sessionStatusPolicy.turnAborted(ids[1]!);
  sessionSwitch.pageReplaced();
  await sessionSwitch.pull('chat');
  expect(shown()).toEqual(['tabState null', 'loadMessages 1']);
  const event = { kind: 'compaction_start', reason: 'threshold' };
  const { startedAt } = sessionStatusPolicy.compactions.get(ids[1]!)!;
  const turnEndedAt = expect.any(Number);
  expect(events).toContainEqual({ type: 'agentActivity', sessionId: ids[1], event, startedAt, turnEndedAt });
});

it('sends a new page the queue of a working session with the last change of the previous page', async () => {
  const [id] = ids as [string];
  await sessionStatusPolicy.compactionStarted(id, 'manual');
  sessionSwitch.pageReplaced();
  const queued = { id: 'q', prompt: 'Next', attachments: [], modelId: 'm', queuedAt: 1 };
  await sessionSwitch.enqueue(() => sessionStore.updateQueuedMessages(id, [{ ...queued, permissionMode: 'plan' }]));
  await sessionSwitch.pull('chat');
  const [conversation] = events.filter((event) => event.type === 'loadMessages');
  expect(conversation).toMatchObject({ sessionId: id, context: { queuedMessages: [queued] } });
});

it('also sends a new page the conversations of working sessions if the one on the screen cannot be read', async () => {
  await sessionStatusPolicy.compactionStarted(ids[0]!, 'manual');
  await sessionSwitch.switch(ids[1]!);
  sessionSwitch.pageReplaced();
  events = [];
  vi.spyOn(sessionStore, 'get').mockRejectedValueOnce(new Error('no access'));
  await expect(sessionSwitch.pull('chat')).rejects.toThrow('no access');
  expect(shown()).toEqual(['loadMessages 0']);
});

it('sends the end of a long conversation first and the rest on request, if possible in whole turns', async () => {
  const id = ids[0]!;
  const reply = { role: 'assistant' as const, content: 'All done. '.repeat(10_000) };
  const ask = (content: string) => [{ role: 'user' as const, content }, reply];
  const turns = Array.from({ length: 30 }, (_, turn) => ask(`Question ${turn}`));
  const longTurn = [...ask('Go on for hours'), ...Array.from({ length: 12 }, () => reply)];
  await sessionStore.update(id, { messages: [...turns.flat(), ...longTurn] });
  await sessionSwitch.switch(id);
  const [opened] = events.filter((event) => event.type === 'loadMessages');
  const parts = [opened!.messages];
  for (let hasMore = true; hasMore;) {
    const part = sessionSwitch.longConversations.takePart(opened!.earlierId!)!;
    parts.unshift(part.messages);
    ({ hasMore } = part);
  }
  expect(parts.flat()).toHaveLength(2 * turns.length + longTurn.length);
  expect(parts.flat().flatMap((item) => (item.type === 'user' ? item.content : []))).toEqual([
    ...turns.map(([prompt]) => prompt!.content),
    'Go on for hours',
  ]);
  expect(Math.max(...parts.map((part) => part.length))).toBeLessThan(12);
  const cutTurns = parts.filter(([first]) => first!.type !== 'user');
  expect(cutTurns.flat().filter(({ type }) => type === 'user')).toEqual([]);
  expect(sessionSwitch.longConversations.takePart(opened!.earlierId!)).toBeNull();
});

it('shows the model and mode that the user chooses while the conversation is read', async () => {
  const [id] = ids as [string];
  const activate = sessionManager.activate.bind(sessionManager);
  // The record has been read by now.
  vi.spyOn(sessionManager, 'activate').mockImplementationOnce((session, time) => {
    void sessionStore.updatePermissionMode(id, 'plan');
    void sessionStore.addModelHistoryEntry(id, 'p/chosen');
    activate(session, time);
  });
  await sessionSwitch.switch(id);
  const context = expect.objectContaining({ permissionMode: 'plan', modelId: 'p/chosen' });
  expect(events).toContainEqual(expect.objectContaining({ type: 'loadMessages', context }));
});

describe('a remote session', () => {
  let far: string;
  const timestamp = '2025-01-01T00:00:00.000Z';
  const says = (role: string, text: string) =>
    JSON.stringify({ type: 'message', timestamp, message: { role, content: [{ type: 'text', text }] } });
  const logArrives = async (...more: object[]) => {
    const enqueue = vi.spyOn(sessionSwitch, 'enqueue');
    const lines = more.map((line) => JSON.stringify({ timestamp, ...line }));
    answer([says('user', 'Hi'), says('assistant', 'Hello'), ...lines].join('\n'));
    await expect.poll(() => enqueue.mock.results).toHaveLength(1);
    await enqueue.mock.results[0]!.value;
  };
  const texts = () =>
    events.flatMap((event) =>
      event.type === 'loadMessages' && event.sessionId === far
        ? [event.messages.map((item) => ('content' in item ? item.content : item.type)).join(' ')]
        : [],
    );

  beforeEach(async () => {
    const environment = { kind: 'remote', workspaceId: 'harbour' } as const;
    far = (await sessionStore.createSession({ scope: 'chat', title: 'Mine', environment })).id;
    const messages = [{ role: 'user' as const, content: 'Hi', timestamp: Date.parse(timestamp) }];
    await sessionStore.update(far, { cwd: '/far/away', acpSessionId: 'a', lastUserPromptAt: timestamp, messages });
  });

  it('shows its stored messages immediately, and the complete log when the workspace has answered', async () => {
    await sessionSwitch.switch(far);
    await sessionSwitch.switch(ids[0]!);
    await sessionSwitch.switch(far);
    expect(texts()).toEqual(['Hi', 'Hi']);
    await logArrives();
    expect(texts()).toEqual(['Hi', 'Hi', 'Hi Hello']);
    expect(events.at(-1)).not.toHaveProperty('context.cwd', expect.anything());
  });

  it('has its steers from before a restart recovered when it is connected, and a local one when it is opened', async () => {
    const connect = vi.spyOn(messageSender, 'connect');
    const recover = vi.spyOn(messageSender.steers, 'recover');
    for (const id of [far, ids[0]!]) await sessionSwitch.switch(id);
    const opened = [connect, recover].map(({ mock }) => mock.calls.map(([{ id }]) => id));
    for (const spy of [connect, recover]) spy.mockRestore();
    expect(opened).toEqual([[far], [ids[0]]]);
  });

  it('finds out from its log what has ended while the connection was lost', async () => {
    const isHandedOff = true;
    await sessionStatusPolicy.backgroundTaskUpdated(far, 'build', 'in_progress', isHandedOff);
    await sessionStatusPolicy.backgroundTaskUpdated(far, 'serve', 'in_progress', isHandedOff);
    await sessionStatusPolicy.compactionStarted(far, 'manual');
    sessionSwitch.remoteConnected(far);
    await logArrives(
      { type: 'custom', customType: BASH_BACKGROUND_SETTLE, data: { toolCallId: 'build', isError: true } },
      { type: 'compaction', tokensBefore: 9 },
    );
    await expect.poll(() => endCompaction.mock.calls).toEqual([[far]]);
    const update = { type: 'toolCallUpdate', sessionId: far, toolCallId: 'build', status: 'failed', restored: true };
    expect(events).toEqual([update]);
    expect(sessionStatusPolicy.backgroundWork(far).toolCallIds).toEqual(['serve']);
  });

  it('completes a reply that continued while the connection was lost', async () => {
    await sessionSwitch.switch(far);
    await logArrives();
    vi.spyOn(messageSender, 'isStreaming').mockReturnValueOnce(true);
    sessionSwitch.remoteConnected(far);
    events = [];
    sessionSwitch.turnEnded(far);
    await expect.poll(texts).toEqual(['Hi', 'Hi Hello']);
  });

  it('shows what the agent did without a connection as soon as no prompt is running', async () => {
    const { messages } = (await sessionStore.get(far))!;
    await sessionStore.update(far, { messages: [...messages, { role: 'assistant', content: 'Hello' }] });
    await sessionSwitch.switch(far);
    await logArrives(JSON.parse(says('assistant', 'Bye')) as object);
    events = [];
    const isBusy = vi.spyOn(messageSender, 'isBusy').mockReturnValue(true);
    sessionSwitch.remoteConnected(far);
    await expect.poll(() => isBusy.mock.calls.length).toBe(1);
    isBusy.mockRestore();
    expect(texts()).toEqual([]);
    sessionSwitch.turnEnded(far);
    await expect.poll(texts).toEqual(['Hi Hello', 'Hi Hello Bye']);
  });

  it('does not show a log that was read before the agent had finished', async () => {
    const exec = vi.spyOn(remoteShell, 'exec');
    await sessionSwitch.switch(far);
    await expect.poll(() => exec.mock.calls.length).toBe(1);
    const old = says('user', 'Hi');
    exec.mockResolvedValueOnce({ exitCode: 0, stdout: [old, says('assistant', 'Hello there')].join('\n'), stderr: '' });
    sessionSwitch.turnEnded(far);
    await expect.poll(texts).toEqual(['Hi', 'Hi', 'Hi Hello there']);
    answer(old);
    await exec.mock.results[0]!.value;
    await sessionSwitch.enqueue(async () => {});
    expect(texts().at(-1)).toBe('Hi Hello there');
  });

  it('is connected when the network is back, without resuming its workspace', async () => {
    vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout'] });
    const connect = vi.spyOn(messageSender, 'connect').mockResolvedValueOnce(true);
    try {
      await sessionSwitch.switch(far);
      await expect
        .poll(() => {
          vi.advanceTimersByTime(30_000);
          return connect.mock.calls.map(([{ id }, isRequested]) => [id, isRequested]);
        })
        .toEqual([
          [far, true],
          [far, false],
        ]);
    } finally {
      vi.useRealTimers();
      connect.mockRestore();
    }
  });

  it.each(['Never arrived', 'Arrived'])(
    'finds out from its log whether an unanswered prompt was lost: %s',
    async (text) => {
      const hi = (await sessionStore.get(far))!.messages;
      const prompt = { role: 'user' as const, messageId: 'p', content: text, attachments: [{ path: 'red.png' }] };
      await sessionStore.update(far, { messages: [...hi, { role: 'assistant', content: 'Hello' }, prompt] });
      sessionSwitch.remoteConnected(far);
      await logArrives(...(text === 'Arrived' ? [JSON.parse(says('user', text)) as object] : []));
      const isLost = text === 'Never arrived';
      expect(events).toMatchObject(isLost ? [{ type: 'steerQueueDropped', steering: [text], sessionId: far }] : []);
      expect((await sessionStore.get(far))?.messages).toHaveLength(isLost ? 2 : 3);
      expect(unsentPrompts.getDraft(far)?.text).toBe(isLost ? text : undefined);
    },
  );

  it.each<[string, () => unknown]>([
    ['another session is on the screen', () => sessionSwitch.switch(ids[0]!)],
    ['it was closed', () => sessionSwitch.leave(() => sessionManager.closeTab(far))],
    ['it was deleted', () => sessionManager.deleteSessionTab(far)],
    ['a turn has begun', () => vi.spyOn(messageSender, 'isBusy').mockReturnValue(true)],
    ['a turn has begun and ended', () => sessionStore.update(far, { lastUserPromptAt: '2025-01-02T00:00:00.000Z' })],
  ])('does not show its log if, in the meantime, %s', async (_what, happen) => {
    await sessionSwitch.switch(far);
    await happen();
    await logArrives();
    expect(texts()).toEqual(['Hi']);
    vi.restoreAllMocks();
  });
});

it('still shows the next conversation after one that cannot be read', async () => {
  vi.spyOn(sessionStore, 'readSessionJson').mockRejectedValueOnce(new Error('no access'));
  const failed = sessionSwitch.switch('unknown');
  const next = sessionSwitch.switch(ids[2]!);
  await expect(failed).rejects.toThrow('no access');
  await next;
  expect(sessionManager.activeSessionId).toBe(ids[2]);
});

it('sends only the newest of several waiting lists', async () => {
  subscribeToSessionMetaChanges(services);
  const lists = () =>
    events.flatMap((event) => (event.type === 'sessionMetasChanged' ? [event.sessions.map(({ title }) => title)] : []));
  const titles = ['fourth', 'fifth', 'sixth'];
  for (const title of titles) sessionStore.create({ scope: 'chat', title });
  await expect.poll(lists).toEqual([expect.arrayContaining(titles)]);
  expect(events.at(-1)).toMatchObject({ type: 'tabState' });
});

it('updates the tabs of a mode even if a session of another mode was opened last', async () => {
  const code = await sessionStore.createSession({ scope: 'code', title: 'code' });
  await sessionSwitch.switch(ids[0]!);
  await sessionSwitch.switch(code.id);
  events = [];
  await sessionSwitch.leave(() => sessionManager.closeTab(ids[0]!));
  expect(events).toContainEqual(expect.objectContaining({ type: 'tabState', scope: 'chat', tabs: [] }));
});

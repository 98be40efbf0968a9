import { beforeEach, expect, it } from 'vitest';
import type { TranscriptItem } from '@/shared/types/transcript';
import { useSessionConfigStore } from '../stores/sessionConfigStore';
import { loaded, stubBridge, testSession } from './testing/testSession';
import { runningBackgroundTasks } from './toolCallEvents';

const user = (content: string): TranscriptItem => ({ type: 'user', content, messageId: `u-${content}` });
const reply = (content: string, messageId = `a-${content}`): TranscriptItem => ({
  type: 'assistant',
  content,
  messageId,
  stopReason: 'stop',
});
const tool = (id: string, more: object = {}): TranscriptItem => ({
  type: 'tool',
  id,
  name: 'bash',
  args: {},
  result: 'out',
  ...more,
});
const compaction: TranscriptItem = { type: 'compaction', role: 'compaction', content: null, id: 'c1' };
const routed: TranscriptItem = {
  type: 'routing-decision',
  role: 'routing-decision',
  content: null,
  requestedModelId: 'auto',
  routedModelId: 'swift',
};

beforeEach(() => void stubBridge());

it('rebuilds a stored conversation', () => {
  const { emit, rows, session } = testSession();
  const artifact = (name: string): TranscriptItem => ({
    type: 'artifact',
    role: 'artifact',
    content: null,
    artifact: { uri: 'file:///a', name },
  });
  const subagent = (status: 'running' | 'completed'): TranscriptItem => ({
    type: 'subagent',
    role: 'subagent',
    content: null,
    subagent: { id: 's', type: 't', description: 'd', status },
  });
  emit({ type: 'toolCallUpdate', toolCallId: 'loaded-0-c1', status: 'failed', restored: true, handoff: true });
  emit(
    loaded(
      [
        user('Hi'),
        { type: 'tool', id: 'think-1', name: 'think', args: {}, result: 'Hm', durationMs: 5 },
        reply(' '),
        tool('loaded-0-c1', { backgroundRunning: true, handoff: true }),
        subagent('running'),
        artifact('first'),
        artifact('second'),
        subagent('completed'),
        reply('Done'),
      ],
      { cwd: '/w', todos: [{ content: 't', status: 'pending' }] },
    ),
  );
  expect(rows()).toEqual([
    'Hi',
    'thought think-1',
    'tool loaded-0-c1',
    'subagent subagent:s',
    'artifact artifact:file:///a',
    'Done',
  ]);
  expect(session().toolCalls.get('loaded-0-c1')).toMatchObject({ status: 'error', content: 'out' });
  expect(session().subagents.get('subagent:s')?.status).toBe('completed');
  expect(session().artifacts.get('artifact:file:///a')?.name).toBe('first');
  expect(session()).toMatchObject({
    timelineHydrated: true,
    ratableMessageId: 'a-Done',
    cwd: '/w',
    pendingRestoredToolCallUpdates: [],
  });
  emit(loaded([user('Hi'), reply('Done')], { turnError: { text: 'Down' } }));
  expect(session()).toMatchObject({ ratableMessageId: undefined, error: { text: 'Down' }, cwd: '/w' });
  emit(
    { type: 'streamStart' },
    { type: 'agentDone', aborted: true },
    loaded([user('Hi'), reply('Done'), user('Stop')]),
  );
  expect(session(), 'a rating belongs to the last turn').toMatchObject({ ratableMessageId: undefined });
});

it('keeps a failure after a load until it is dismissed, and then hides it until the next turn', () => {
  const { id, actions, emit, session } = testSession();
  const logged = (text: string) => loaded([user('Hi')], { turnError: { text } });
  emit({ type: 'streamStart' }, { type: 'error', text: 'Died' }, loaded([user('Hi')]));
  expect(session().error?.text).toBe('Died');
  actions.dismissError(id);
  emit(logged('Died'));
  expect(session().error).toBeUndefined();
  emit({ type: 'streamStart' }, { type: 'agentDone', aborted: false }, logged('Again'));
  expect(session().error?.text).toBe('Again');
});

it('hides a dismissed failure after a reload too, but not a later one', () => {
  const { id, actions, emit, session } = testSession();
  const failedAt = (at: number) =>
    loaded([user('Hi')], { turnError: { text: 'Failed', occurredAt: new Date(at).toISOString() } });
  // As after a reload, this page has no failure of its own to mark as dismissed.
  actions.dismissError(id);
  emit(failedAt(Date.now() - 60_000));
  expect(session().error).toBeUndefined();
  emit(failedAt(Date.now() + 60_000));
  expect(session().error?.text).toBe('Failed');
});

it('keeps the bubble of a first prompt when the stored conversation is still empty', () => {
  const { id, actions, emit, rows, session } = testSession();
  actions.addUserMessage(id, 'Hi');
  emit(loaded([]));
  expect([rows(), session().timelineHydrated]).toEqual([['Hi'], true]);
});

it('inserts the history before a turn that began while it was loading', () => {
  const { id, actions, emit, rows, session } = testSession();
  actions.addUserMessage(id, 'Next');
  emit(
    { type: 'streamStart' },
    { type: 'toolCall', toolCallId: 'c9', name: 'bash' },
    { type: 'streamToken', messageId: 'm9', token: 'Now' },
  );
  const history = [user('Hi'), reply('Done')];
  const soFar = [user('Next'), { ...tool('think-9'), name: 'think' } as TranscriptItem, tool('loaded-1-c9')];
  emit(loaded([...history, ...soFar]));
  expect([rows(), session().turnStartIndex]).toEqual([['Hi', 'Done', 'Next', 'tool c9', 'Now'], 2]);
  // Once the page has the whole turn, the streamed rows are newer than any stored ones.
  const before = session();
  emit(loaded([...history, user('Next')]));
  expect(session()).toBe(before);
});

it.each([
  ['logged', [tool('loaded-1-call_0')]],
  ['not logged yet', []],
])('keeps the earlier turns if the running one uses their tool-call ids again: %s', (_name, soFar) => {
  const { id, actions, emit, rows } = testSession();
  actions.addUserMessage(id, 'Next');
  emit({ type: 'streamStart' }, { type: 'toolCall', toolCallId: 'call_0', name: 'bash' });
  emit(loaded([user('Hi'), tool('loaded-0-call_0'), reply('Done'), user('Next'), ...soFar]));
  expect(rows()).toEqual(['Hi', 'tool loaded-0-call_0', 'Done', 'Next', 'tool call_0']);
});

it('shows a turn only once if its conversation is reopened while the turn is being stopped', () => {
  const { id, actions, emit, rows } = testSession();
  emit(loaded([user('Hi'), reply('Done')]));
  actions.addUserMessage(id, 'Next');
  emit({ type: 'streamStart' }, { type: 'thinkToken', messageId: 't', token: 'Hm' }, { type: 'streamCancelling' });
  emit(loaded([user('Hi'), reply('Done'), user('Next'), tool('think-1', { name: 'think' })]));
  expect(rows()).toEqual(['Hi', 'Done', 'Next', 'thought t']);
});

it('shows a queued prompt only once if something else happened while the user looked at another conversation', () => {
  const { id, actions, emit, rows } = testSession();
  const other = `${id}-other`;
  const history = [user('Hi'), reply('Done')];
  actions.setActiveSession(id);
  emit(loaded(history), { type: 'agentActivity', event: { kind: 'compaction_start', reason: 'manual' } });
  actions.setActiveSession(other);
  emit({ ...loaded([user('Other')]), sessionId: other });
  emit({ type: 'agentActivity', event: { kind: 'compaction_end', result: {} } });
  emit({ type: 'streamStart' }, { type: 'streamToken', messageId: 'm1', token: 'By itself' });
  emit({ type: 'agentDone', aborted: false });
  actions.addUserMessage(id, 'Next');
  emit({ type: 'streamStart' }, { type: 'streamToken', messageId: 'm2', token: 'Now' });
  actions.setActiveSession(id);
  emit(loaded([...history, compaction, reply('By itself', 'm1'), user('Next')]));
  expect(rows()).toEqual(['Hi', 'Done', 'compaction c1', 'By itself', 'Next', 'Now']);
});

it.each([
  ['before', []],
  ['during', [reply('Now', 'm')]],
])('shows a prompt only once if its conversation is opened %s the reply, after a compaction', (_name, begun) => {
  const { id, actions, emit, session } = testSession();
  const kinds = () => session().timeline.map(({ kind }) => kind);
  const history = [user('Hi'), reply('Done'), user('Stopped'), routed];
  actions.addUserMessage(id, 'Next');
  emit({ type: 'streamStart' }, { type: 'agentActivity', event: { kind: 'compaction_end', result: {} } });
  emit({ type: 'routedModel', requestedModelId: 'auto', routedModelId: 'swift' });
  if (begun.length > 0) emit({ type: 'streamToken', messageId: 'm', token: 'Now' });
  const live = kinds();
  emit(loaded([...history, user('Next'), compaction, routed, ...begun]));
  expect(kinds().slice(history.length)).toEqual(live);
});

it('recognises a running background command, even after another conversation was shown', () => {
  const { id, store, actions, emit } = testSession();
  const other = `${id}-other`;
  const view = (sessionId: string) => store.getState().sessions[sessionId]!;
  actions.setActiveSession(id);
  emit(
    { type: 'streamStart' },
    { type: 'toolCall', toolCallId: 'bg', name: 'bash', handoff: true },
    { type: 'toolCall', toolCallId: 'fg', name: 'read' },
    { type: 'toolCallResult', toolCallId: 'fg', success: true },
    { type: 'agentDone', aborted: false },
  );
  actions.setDraft(id, 'draft');
  actions.setActiveSession(other);
  emit({ ...loaded([user('Hi')]), sessionId: other });
  expect(view(id)).toMatchObject({ timeline: [], timelineHydrated: false, draft: 'draft' });
  expect([...view(id).toolCalls.keys()]).toEqual(['bg']);

  actions.setActiveSession(id);
  emit(loaded([tool('loaded-0-bg', { backgroundRunning: true, handoff: true }), tool('loaded-0-fg')]));
  emit({ type: 'toolCallUpdate', toolCallId: 'bg', content: 'more' });
  expect(view(id).toolCalls.get('bg')).toMatchObject({ status: 'running', backgrounded: true, content: 'more' });
  expect(view(other).timeline).toEqual([]);
});

it('shows after a reload which commands still run in the background, and how they end', () => {
  const { emit, store, id, session } = testSession();
  const command = tool('loaded-0-bg', { args: { command: 'make' }, backgroundRunning: true, handoff: true });
  const killed = tool('loaded-0-killed', { backgroundRunning: true, handoff: true });
  emit({ ...loaded([user('Build it'), command, killed]), backgroundCallIds: ['bg'] });
  expect(runningBackgroundTasks(store.getState(), id)).toMatchObject([{ toolCallId: 'bg', command: 'make' }]);
  emit({ type: 'toolCallUpdate', toolCallId: 'bg', status: 'failed' });
  expect([...session().toolCalls.values()].map(({ status }) => status)).toEqual(['error', 'done']);
});

it('keeps conversations in which something is waiting', () => {
  const { id, actions, emit, store } = testSession();
  const others = ['waiting', 'asking', 'signing-in', 'idle'].map((name) => `${id}-${name}`);
  const [waiting, asking, signingIn] = others;
  for (const other of others) actions.addUserMessage(other, 'Next');
  emit(
    { type: 'requestApproval', sessionId: asking, toolCallId: 't', options: [] },
    { type: 'authRequired', sessionId: signingIn },
  );
  for (const other of others) if (other !== waiting) emit({ type: 'agentDone', sessionId: other, aborted: false });
  emit(loaded([user('Hi')]));
  expect(others.filter((other) => store.getState().sessions[other]!.timeline.length > 0)).toEqual(others.slice(0, 3));
});

it('keeps the visible rows of a remote session when its log or its record arrives', () => {
  const { emit, rows, session } = testSession();
  const ids = () => session().timeline.map(({ id }) => id);
  emit({ ...loaded([user('Hi'), reply('Yes'), user('Hi'), reply('No')]), source: 'record' });
  const before = ids();
  const logged = (item: TranscriptItem, messageId: string) => ({ ...item, messageId });
  const log = [logged(user('Hi'), '1'), logged(reply('Yes'), '2'), tool('t'), logged(user('Hi'), '3')];
  emit({ ...loaded([...log, logged(reply('Never'), '4'), logged(reply('No'), '5')]), source: 'workspace' });
  expect(rows()).toEqual(['Hi', 'Yes', 'tool t', 'Hi', 'Never', 'No']);
  expect(ids()).toEqual([before[0], before[1], 't', before[2], '4', before[3]]);
  const after = ids();
  emit({ ...loaded([user('Hi')]), source: 'record' });
  expect(ids()).toEqual(after);
});

it('shows the end of a long conversation immediately and adds the rest above it, even if it changes', async () => {
  const parts = [[user('Second')], [user('First'), routed]];
  let answer = () => {};
  const answered = new Promise<void>((resolve) => (answer = resolve));
  stubBridge({
    readEarlierMessages: async () => {
      await answered;
      const messages = parts.shift()!;
      return { messages, hasMore: parts.length > 0 };
    },
  });
  const { emit, rows, session } = testSession();
  emit({ ...loaded([user('Third'), routed, reply('Yes')]), earlierId: 'rest' });
  const shown = ['Third', 'routing-decision routing-1', 'Yes'];
  expect(rows()).toEqual(shown);
  emit({ type: 'streamStart' }, { type: 'streamToken', messageId: 'live', token: 'More' });
  answer();
  await expect.poll(rows).toEqual(['First', 'routing-decision routing-2', 'Second', ...shown, 'More']);
  expect(session().timeline[session().turnStartIndex!]?.id).toBe('live');
});

it('keeps showing a long conversation until its new version is complete, and what the user chooses meanwhile', async () => {
  let answer = (_part: object) => {};
  stubBridge({ readEarlierMessages: () => new Promise((resolve) => (answer = resolve)) });
  const { id, emit, rows } = testSession();
  emit(loaded([user('First'), user('Second')]));
  emit({ ...loaded([user('Third')], { permissionMode: 'yolo' }), earlierId: 'rest' });
  expect(rows()).toEqual(['First', 'Second']);
  useSessionConfigStore.getState().setSessionPermissionMode(id, 'default');
  answer({ messages: [user('First'), user('Second')], hasMore: false });
  await expect.poll(rows).toEqual(['First', 'Second', 'Third']);
  expect(useSessionConfigStore.getState().permissionModeBySession[id]).toBe('default');
});

it('replaces all that it has received of a turn when the conversation of that turn arrives after a reload', () => {
  const { emit, rows, session } = testSession();
  emit({ type: 'streamStart' }, { type: 'toolCall', toolCallId: 'early', name: 'bash', status: 'in_progress' });
  emit({ type: 'streamToken', messageId: 'a', token: ' two' });
  emit({ ...loaded([user('Count'), tool('early'), reply('One two', 'a')]), isComplete: true });
  emit({ type: 'streamToken', messageId: 'a', token: ' three' });
  expect(rows()).toEqual(['Count', 'tool early', 'One two three']);
  expect(session()).toMatchObject({ streamPhase: 'streaming', turnStartIndex: 0 });
});

it('replaces a long conversation immediately if its beginning was still missing', async () => {
  const answers = new Map<string, (part: object) => void>();
  stubBridge({ readEarlierMessages: (id: string) => new Promise((resolve) => answers.set(id, resolve)) });
  const { emit, rows } = testSession();
  emit({ ...loaded([user('Second'), reply('Half')]), earlierId: 'old' });
  emit({ ...loaded([user('Second'), reply('Whole')]), earlierId: 'new' });
  for (const answer of answers.values()) answer({ messages: [user('First')], hasMore: false });
  await expect.poll(rows).toEqual(['First', 'Second', 'Whole']);
});

it('loads the beginning of a long conversation even if it is sent again during its turn', async () => {
  stubBridge({
    // The main process only keeps the latest version.
    readEarlierMessages: async (id: string) => (id === 'new' ? { messages: [user('First')], hasMore: false } : null),
  });
  const { emit, rows } = testSession();
  emit({ ...loaded([user('Second'), reply('Half')]), earlierId: 'old' }, { type: 'streamStart' });
  emit({ ...loaded([user('Second'), reply('Half')]), earlierId: 'new' });
  await expect.poll(rows).toEqual(['First', 'Second', 'Half']);
});

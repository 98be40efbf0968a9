// How events build up a turn in a session's record.
import { expect, it } from 'vitest';
import { loaded, stubBridge, testSession } from './testing/testSession';
import { runningBackgroundTasks } from './toolCallEvents';

const word = (token: string, messageId = 'm1') => ({ type: 'streamToken', messageId, token }) as const;
const done = (stopReason?: string, aborted = false) => ({ type: 'agentDone', aborted, stopReason }) as const;

it('shows a reply from its first visible character on, above waiting steers', () => {
  const { actions, emit, rows, session, id } = testSession();
  actions.addUserMessage(id, 'Hi');
  emit({ type: 'streamStart' });
  actions.addUserMessage(id, 'and then?', { steerPending: true });
  emit(word('\n '));
  expect(rows()).toEqual(['Hi', 'and then?']);
  emit({ type: 'thinkToken', messageId: 't1', token: 'Hm' }, word('Well'), word(', yes'));
  emit({ type: 'toolCall', toolCallId: 'c1', name: 'read', args: { path: 'a' } });
  expect(rows()).toEqual(['Hi', 'thought t1', '\n Well, yes', 'tool c1', 'and then?']);
  expect(session()).toMatchObject({
    streamPhase: 'streaming',
    turnStartIndex: 0,
    streamingMessageId: 'm1',
    scrollSignal: 5,
  });
});

it('removes the heading of a thought, however much of the thought arrives with it', () => {
  const { emit, session } = testSession();
  const text = 'The tide is low. '.repeat(10);
  const think = (messageId: string, token: string) => ({ type: 'thinkToken', messageId, token }) as const;
  emit(think('t1', `Thinking: ${text}`), think('t2', 'Think'), think('t2', `ing: ${text}`));
  expect(['t1', 't2'].map((id) => session().thoughts.get(id)?.text)).toEqual([text, text]);
});

it('puts later turns below a steer that was never acknowledged', () => {
  const { actions, emit, rows, id } = testSession();
  emit({ type: 'streamStart' }, word('One'));
  actions.addUserMessage(id, 'lost steer', { steerPending: true });
  emit(done('end_turn'));
  actions.addUserMessage(id, 'Next');
  emit({ type: 'streamStart' }, word('Two', 'm2'));
  expect(rows()).toEqual(['One', 'lost steer', 'Next', 'Two']);
});

it('keeps one row and the known name of a tool call that is announced twice', () => {
  const { emit, rows, session } = testSession();
  emit(
    { type: 'toolCall', toolCallId: 'c1', name: 'bash', args: { command: 'ls' }, content: 'a' },
    { type: 'toolCall', toolCallId: 'c1', name: 'other', args: {}, status: 'pending' },
    { type: 'toolCall', toolCallId: 'c2', name: 'think', args: {} },
    { type: 'toolCallUpdate', toolCallId: 'c3', status: 'completed' },
  );
  expect(rows()).toEqual(['tool c1']);
  expect(session().toolCalls.get('c1')).toMatchObject({
    name: 'bash',
    args: { command: 'ls' },
    content: '',
    status: 'pending',
  });
});

it('shows every call when an id is reused, in a later turn or in the same one', () => {
  const { actions, emit, session, id } = testSession();
  for (const commands of [['ls', 'pwd'], ['date']]) {
    actions.addUserMessage(id, 'Go');
    emit({ type: 'streamStart' });
    for (const command of commands) {
      emit({ type: 'toolCall', toolCallId: 'call_1', name: 'bash', args: { command } });
      emit({ type: 'toolCallResult', toolCallId: 'call_1', success: true, content: `from ${command}`, durationMs: 0 });
    }
    emit(done('end_turn'));
  }
  const shown = session().timeline.map((row) => session().toolCalls.get(row.id)?.content ?? 'Go');
  expect(shown).toEqual(['Go', 'from ls', 'from pwd', 'Go', 'from date']);
});

it.each([
  ['stopped', done('cancelled', true), 'error'],
  ['completed', done('end_turn'), 'done'],
] as const)('ends all calls of a %s turn except those that were handed off', (_, end, status) => {
  const { emit, session } = testSession();
  emit(
    { type: 'streamStart' },
    { type: 'toolCall', toolCallId: 'asked', name: 'bash', status: 'pending' },
    { type: 'toolCall', toolCallId: 'late', name: 'bash' },
    { type: 'toolCall', toolCallId: 'background', name: 'bash', handoff: true },
    end,
    { type: 'toolCallUpdate', toolCallId: 'late', status: 'completed' },
  );
  expect([...session().toolCalls.values()].map(({ status }) => status)).toEqual([status, 'done', 'running']);
});

it.each([
  ['a complete turn', [word('Yes'), done('end_turn')], 'm1'],
  ['a stopped one', [word('Yes'), done('end_turn', true)], undefined],
  ['one cut off by the length limit', [word('Yes'), done('max_tokens')], undefined],
  ['one without a reply', [done('end_turn')], undefined],
  ['a failed one', [word('Yes'), { type: 'error', text: 'Down' }, done()], undefined],
] as const)('lets the user rate the reply of %s: %#', (_, events, ratable) => {
  const { actions, emit, session, id } = testSession();
  emit({ type: 'streamStart' }, ...events);
  expect(session().ratableMessageId).toBe(ratable);
  actions.setRatedSentiment(id, 'm1', 'positive');
  const rated = [...session().messages.values()].filter((message) => 'ratedSentiment' in message);
  expect(rated.map(({ id: rating }) => rating)).toEqual(ratable ? [ratable] : []);
});

it('treats handed-off calls as background work, and passes finished ones to the next run', () => {
  const { emit, session, store, id } = testSession();
  emit(
    { type: 'streamStart' },
    { type: 'toolCall', toolCallId: 'bg', name: 'bash', args: { command: 'npm test' }, handoff: true },
    done('end_turn'),
  );
  expect(runningBackgroundTasks(store.getState(), id)).toMatchObject([{ toolCallId: 'bg', command: 'npm test' }]);
  const foreground = { type: 'toolCall', toolCallId: 'fg', name: 'read', args: {} } as const;
  emit({ type: 'streamStart' }, foreground, { type: 'error', text: 'Down' });
  expect([...session().toolCalls.values()].map(({ status }) => status)).toEqual(['running', 'error']);

  emit({ type: 'toolCallUpdate', toolCallId: 'bg', status: 'completed' }, { type: 'streamStart' });
  emit({ type: 'backgroundRunStarted', reason: 'background-task-complete' });
  expect(session()).toMatchObject({
    backgroundWakeCommands: [{ command: 'npm test', status: 'done' }],
    backgroundWakeStartIndex: 2,
  });
  emit({ type: 'backgroundRunStarted', reason: 'other' });
  expect(session().backgroundWakeCommands).toBeUndefined();
});

it('shows the most important failure', () => {
  const { actions, emit, session, id } = testSession();
  const compactionFails = {
    type: 'agentActivity',
    event: { kind: 'compaction_end', errorMessage: 'Too long' },
  } as const;
  emit({ type: 'streamStart' }, compactionFails, { type: 'error', text: 'Down', kind: 'provider_5xx' });
  expect(session().error).toEqual({ text: 'Down', kind: 'provider_5xx', displacedDetail: 'Too long' });
  actions.setCompactionFailure(id, 'Again');
  // Both failed for the same reason, such as a lost connection.
  actions.setCompactionFailure(id, 'Down');
  expect(session().error).toMatchObject({ text: 'Down', displacedDetail: 'Again' });
  emit({ type: 'sessionStartupProgress', state: 'starting' });
  expect(session()).toMatchObject({ error: undefined, startupProgress: { state: 'starting' } });
  emit({ type: 'error', text: 'No workspace' });
  expect(session()).toMatchObject({ startupFailed: true, startupProgress: undefined });
  emit({ type: 'authRequired' }, { type: 'error', text: 'Sign in' });
  expect(session().error).toBeUndefined();
  // The user has signed in elsewhere and tries again.
  actions.addUserMessage(id, 'Again');
  emit({ type: 'error', text: 'Down' });
  expect(session().error).toEqual({ text: 'Down' });
});

it('distinguishes a compaction from retries of its summary and of the turn', () => {
  const { emit, session, rows } = testSession();
  const activity = (event: { kind: string; [field: string]: unknown }) =>
    emit({ type: 'agentActivity', event } as never);
  activity({ kind: 'summarization_retry_scheduled', attempt: 1 });
  expect(session().turnActivity).toBeUndefined();
  activity({ kind: 'auto_retry_start', attempt: 2, maxAttempts: 5, delayMs: 100 });
  activity({ kind: 'compaction_start', reason: 'threshold' });
  expect(session().turnActivity).toEqual({
    retry: { attempt: 2, maxAttempts: 5, startedAt: expect.any(Number) },
    compaction: { reason: 'threshold', startedAt: expect.any(Number) },
  });
  emit(done('end_turn'));
  expect(session().turnActivity).toEqual({ compaction: expect.anything() });
  activity({ kind: 'compaction_end', result: { tokensBefore: 900 } });
  activity({ kind: 'compaction_end', result: { tokensBefore: 900 }, aborted: true });
  expect([session().turnActivity, session().timeline]).toEqual([
    undefined,
    [expect.objectContaining({ tokensBefore: 900 })],
  ]);
  expect(rows()[0]).toMatch(/^compaction compaction:/);
});

it('clears the failure of a compaction when the next one begins, but no other error', () => {
  const { emit, session } = testSession();
  const start = () => emit({ type: 'agentActivity', event: { kind: 'compaction_start', reason: 'manual' } });
  start();
  emit({ type: 'agentActivity', event: { kind: 'compaction_end', errorMessage: 'No room' } });
  expect(session().error?.text).toBe('No room');
  start();
  expect(session().error).toBeUndefined();
  emit({ type: 'error', text: 'Down' });
  start();
  expect(session().error?.text).toBe('Down');
});

it('shows what a permission request is about if the agent sends only the id of the call', () => {
  const { emit, session } = testSession();
  const ask = (toolCallId: string) =>
    emit({ type: 'requestApproval', toolCallId, approvalId: toolCallId, name: 'other', args: {}, options: [] });
  emit({ type: 'toolCall', toolCallId: 'a', name: 'execute', args: { command: 'rm -r build' }, status: 'pending' });
  ask('a');
  expect(session().pendingApproval).toMatchObject({ name: 'execute', args: { command: 'rm -r build' } });
  emit({ type: 'approvalCancelled', toolCallIds: ['a'] });
  emit({ type: 'toolCallResult', toolCallId: 'a', name: 'execute', success: true });
  ask('a');
  expect(session().pendingApproval).toMatchObject({ name: 'other', args: {} });
});

it('shows permission requests one after the other, in order, each once', () => {
  const { actions, emit, session, id } = testSession();
  const ask = (toolCallId: string, name = 'bash') =>
    emit({ type: 'requestApproval', toolCallId, approvalId: `["s","${toolCallId}"]`, name, options: [] });
  const shown = () => [session().pendingApproval?.toolCallId, session().needsInput];
  ['a', 'b', 'c', 'd'].forEach((toolCallId) => ask(toolCallId));
  ask('a', 'edit');
  expect(session().pendingApproval).toMatchObject({ toolCallId: 'a', name: 'edit' });
  actions.clearApproval(id, '["s","a"]');
  expect(shown()).toEqual(['b', true]);
  emit({ type: 'approvalCancelled', toolCallIds: ['c', 'x'] });
  actions.clearApproval(id);
  expect(shown()).toEqual(['d', true]);
  // A click on a card that has just been withdrawn doesn't answer another request.
  actions.clearApproval(id, '["s","c"]');
  emit({ type: 'elicitationRequest', id: 'q', kind: 'confirm', title: 'Sure?' });
  actions.clearApproval(id);
  expect(shown()).toEqual([undefined, true]);
  actions.clearElicitation(id);
  expect(session()).toMatchObject({ needsInput: false, pendingElicitation: undefined });
});

it('shows a turn as running if the page has missed its start, but not if the page saw it end', () => {
  stubBridge();
  const { emit, session, id } = testSession();
  const listRunning = (...streamingSessionIds: string[]) =>
    emit({ type: 'tabState', scope: 'chat', tabs: [], activeSessionId: null, streamingSessionIds });
  emit(
    loaded([
      { type: 'user', content: 'Go' },
      { type: 'assistant', content: 'So' },
    ]),
  );
  listRunning(id);
  expect(session()).toMatchObject({ streamPhase: 'streaming', turnStartIndex: 0 });
  listRunning();
  expect(session().streamPhase).toBe('idle');
  listRunning(id);
  emit(done('end_turn'));
  listRunning(id);
  expect(session().streamPhase).toBe('idle');
});

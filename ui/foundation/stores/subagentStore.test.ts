import { inspect } from 'node:util';
import { beforeEach, expect, it } from 'vitest';
import { isSubagentWorking, projectSubagentTimeline, readSubagentResumeInvocations } from './subagentProjection';
import { useSubagentStore } from './subagentStore';

const store = useSubagentStore;
const actions = store.getState();
const child = (id = 'c') => store.getState().parents.p?.children[id];
const update = (sessionId: string, sessionUpdate: string, fields = {}) => ({
  sessionId,
  update: { sessionUpdate, ...fields },
});
const reply = (sessionId: string, messageId: string) =>
  update(sessionId, 'agent_message_chunk', { messageId, content: { type: 'text', text: messageId } });
const replies = (id?: string) => projectSubagentTimeline(child(id))?.timeline.map((row) => row.id);
/** A message that the parent sends to a child. */
const message = (recipientSessionId: string, messageId: string) =>
  update('parent-acp', 'session_message', { senderSessionId: 'parent-acp', recipientSessionId, messageId });
const resumes = () =>
  readSubagentResumeInvocations(store.getState().parents.p?.directedMessages).map(({ toolCallId }) => toolCallId);

beforeEach(() => store.setState({ parents: {}, pendingApprovals: [], pendingElicitations: [] }));

it('follows a child from its announcement to the loss of its connection', () => {
  actions.applyNotifications('p', [update('c', 'usage_update', { used: 1, size: 9 })]);
  expect(store.getState().parents).toEqual({});
  actions.applyUpdate('p', { sessionId: 'c', title: 'Look', state: { state: 'running' } });
  actions.applyNotifications('p', [update('c', 'usage_update', { used: 5, size: 9 })]);
  actions.applyNotifications('p', [update('c', 'config_option_update', { configOptions: ['x'] })]);
  expect(isSubagentWorking(child())).toBe(true);
  expect([child()?.usage, child()?.configOptions]).toEqual([{ used: 5, size: 9 }, ['x']]);

  const before = store.getState();
  actions.applyUpdate('p', { sessionId: 'c', title: 'Look' });
  expect(store.getState()).toBe(before);

  actions.applyDisconnected('p');
  expect(isSubagentWorking(child())).toBe(false);
  actions.applyUpdate('p', { sessionId: 'c', title: 'Look' });
  expect(isSubagentWorking(child())).toBe(true);
});

it('distinguishes later messages to a child from the one that started it', () => {
  actions.applyUpdate('p', { sessionId: 'c' });
  actions.applyUpdate('p', { sessionId: 'd' });
  for (const notification of [
    message('c', 'm1'),
    message('c', 'm2'),
    message('c', 'm2'),
    message('d', 'm3'),
    message('stranger', 'm4'),
    update('c', 'session_message', { senderSessionId: 'c', recipientSessionId: 'd', messageId: 'm5' }),
  ]) {
    actions.applyNotifications('p', [notification]);
  }
  expect(resumes()).toEqual(['subagent-resume:["c","m2"]']);
  // The replay contains the first message again, under a new id.
  actions.commitReplay('p', [], [], [{ childSessionId: 'c', sourceMessageId: 'm1-again' }]);
  expect(resumes()).toEqual(['subagent-resume:["c","m2"]']);
});

it('takes the history from a replay, but not the current state', () => {
  actions.applyUpdate('p', { sessionId: 'c', state: { state: 'running' } });
  actions.applyUpdate('p', { sessionId: 'other' });
  actions.applyNotifications('p', [reply('c', 'old')]);
  actions.applyNotifications('p', [reply('other', 'kept')]);
  actions.beginReplay('p');
  expect([child()?.association, replies()]).toEqual([{ sessionId: 'c' }, ['old']]);
  actions.commitReplay(
    'p',
    [{ sessionId: 'new', title: 'From the log', state: { state: 'running' } }],
    [reply('c', 'first'), update('new', 'config_option_update', { configOptions: ['past'] }), reply('c', 'second')],
  );
  expect([replies(), replies('other')]).toEqual([['first', 'second'], ['kept']]);
  expect(child('new')?.association).toEqual({ sessionId: 'new', title: 'From the log' });
  expect([isSubagentWorking(child('new')), child('new')?.configOptions]).toEqual([false, undefined]);
});

it('keeps only the latest output of a command, because each update repeats all of it', () => {
  actions.applyUpdate('p', { sessionId: 'c' });
  for (const text of ['earlier', 'latest']) {
    const content = [{ type: 'content', content: { type: 'text', text } }];
    actions.applyNotifications('p', [update('c', 'tool_call_update', { toolCallId: 't', content })]);
  }
  expect(projectSubagentTimeline(child())?.toolCalls.get('t')?.content).toBe('latest');
  expect(inspect(child(), { depth: null })).not.toContain('earlier');
});

it('lists each request once, until it is answered or its parent is removed', () => {
  // Call ids are unique only within a subagent.
  for (const [sessionId, subagentSessionId, toolCallId] of [
    ['p', 'c', 't1'],
    ['p', 'c', 't2'],
    ['p', 'c', 't1'],
    ['p', 'd', 't1'],
    ['q', 'c', 't1'],
    ['', 'c', 't9'],
  ] as const) {
    actions.requestApproval({ type: 'requestApproval', sessionId, subagentSessionId, toolCallId, options: [] });
  }
  for (const subagentSessionId of ['c', 'd']) {
    actions.requestElicitation({
      type: 'elicitationRequest',
      id: 'e',
      sessionId: 'p',
      subagentSessionId,
      kind: 'confirm',
      title: '',
    });
  }
  const pending = () =>
    store
      .getState()
      .pendingApprovals.map((request) => `${request.sessionId} ${request.subagentSessionId} ${request.toolCallId}`);
  const asking = () => store.getState().pendingElicitations.map(({ subagentSessionId }) => subagentSessionId);
  expect([pending(), asking()]).toEqual([
    ['p c t2', 'p c t1', 'p d t1', 'q c t1'],
    ['c', 'd'],
  ]);
  actions.clearApproval('p', 'c', 't1');
  actions.cancelElicitations('p', 'e', 'c');
  expect([pending(), asking()]).toEqual([['p c t2', 'p d t1', 'q c t1'], ['d']]);
  actions.clearParent('p');
  expect([pending(), asking()]).toEqual([['q c t1'], []]);
});

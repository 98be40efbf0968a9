import { beforeEach, describe, expect, it, vi } from 'vitest';
import type { SendOutcome } from '@/shared/types/message';
import type { QueuedMessage } from '@/shared/types/session';
import { changeModel, changePermissionMode, selectNextTurn } from '@/ui/timeline/composer/nextTurn';
import { submitPrompt } from '@/ui/timeline/composer/routeComposerAction';
import { useSessionConfigStore } from '../stores/sessionConfigStore';
import { loaded, stubBridge, testSession } from './testing/testSession';

const settings = { modelId: 'deep', permissionMode: 'plan' } as const;
const queued = (prompt: string): QueuedMessage => ({
  id: `q-${prompt}`,
  prompt,
  attachments: [],
  ...settings,
  queuedAt: 1,
});

/** A session with a streaming turn and waiting prompts. `answer` settles the oldest send that has no reply yet. */
function busySession(...prompts: string[]) {
  const waiting: ((outcome: SendOutcome | Error) => void)[] = [];
  const calls = stubBridge({
    send: () =>
      new Promise((resolve, reject) => {
        waiting.push((outcome) => (outcome instanceof Error ? reject(outcome) : resolve(outcome)));
      }),
  });
  const test = testSession();
  const { id, actions, emit, session } = test;
  emit(loaded([], settings));
  actions.addUserMessage(id, 'first');
  emit({ type: 'streamStart' });
  for (const prompt of prompts) actions.enqueueMessage(id, queued(prompt));
  const settled = () => new Promise((resolve) => setTimeout(resolve));
  return {
    ...test,
    calls,
    settled,
    finish: async (stopReason = 'end_turn', aborted = false) => {
      emit({ type: 'agentDone', stopReason, aborted });
      await settled();
    },
    answer: async (outcome: SendOutcome | Error) => {
      waiting.shift()!(outcome);
      await settled();
    },
    queue: () => session().queuedMessages.map(({ prompt }) => prompt),
    stored: () =>
      (calls.findLast(([name]) => name === 'updateQueuedMessages')?.[2] as QueuedMessage[]).map(({ prompt }) => prompt),
    sent: () => calls.filter(([name]) => name === 'send').map(([, message]) => (message as { text: string }).text),
  };
}

beforeEach(() => void vi.spyOn(console, 'error').mockImplementation(() => {}));

it('sends queued prompts one by one, each with its own model and mode', async () => {
  const { id, calls, emit, finish, answer, queue, stored, sent, rows, session } = busySession('A', 'B', ' C ');
  await finish();
  expect([sent(), queue(), stored(), session().streamPhase]).toEqual([['A'], ['B', ' C '], ['B', ' C '], 'streaming']);
  expect(calls.at(-1)).toEqual([
    'send',
    { id: 'q-A', text: 'A' },
    { scope: 'chat', ...settings, isQueued: true, cwd: '' },
    id,
  ]);

  emit({ type: 'streamStart' });
  await finish();
  expect(sent()).toEqual(['A', 'B']);
  // The first send returns only now, while the second prompt is already being sent.
  await answer('delivered');
  await finish();
  expect(sent()).toEqual(['A', 'B']);
  emit({ type: 'streamStart' });
  await finish();
  expect([sent(), stored(), rows()]).toEqual([['A', 'B', ' C '], [], ['first', 'A', 'B', ' C ']]);
});

it('shows and queues the user’s own choices while a queued prompt runs with others', async () => {
  const { id, store, calls, settled, emit, finish, answer, session } = busySession('A', 'B');
  const route = { store, sessionId: id, scope: 'chat', defaults: { model: '', permissionMode: 'default' } } as const;
  const own = { modelId: 'quick', permissionMode: 'default' } as const;
  const menu = () => selectNextTurn(useSessionConfigStore.getState(), route);
  changeModel(route, own.modelId);
  changePermissionMode(route, own.permissionMode);
  await settled();
  for (const text of ['A', 'B']) {
    await finish();
    expect(calls.at(-1)).toMatchObject(['send', { text }, { ...settings, isQueued: true }, id]);
    emit({ type: 'streamStart' });
    expect(menu()).toMatchObject({ ...own, isPending: true });
  }
  submitPrompt(route, { id: 'q-C', prompt: 'C', attachments: [] });
  expect(session().queuedMessages).toMatchObject([{ prompt: 'C', ...own }]);
  await answer('delivered');
  await answer('delivered');
  expect(menu()).toMatchObject(own);
});

it.each([
  ['stopped by the user', 'cancelled', true],
  ['stopped by the agent', 'cancelled', false],
  ['refused', 'refusal', false],
])('sends nothing after a turn that was %s, even if the user signs in again', async (_, stopReason, aborted) => {
  const { actions, emit, finish, settled, sent, queue } = busySession('A');
  await finish(stopReason, aborted);
  // For example, the agent has refused a change of the permission mode.
  emit({ type: 'authRequired' });
  actions.authLoginSucceeded();
  await settled();
  expect([sent(), queue()]).toEqual([[], ['A']]);
});

it('sends nothing if the agent completes a turn that the user stopped, or reports its end twice', async () => {
  const { emit, finish, sent } = busySession('A');
  emit({ type: 'streamCancelling' });
  await finish();
  await finish();
  expect(sent()).toEqual([]);
});

it('stops holding the queue for an edited prompt once the composer is empty', async () => {
  const { id, actions, finish, sent } = busySession('A', 'B');
  actions.popQueuedMessageForEdit(id, 'q-A');
  actions.setDraft(id, '');
  await finish();
  expect(sent()).toEqual(['B']);
});

it('waits until the user signs in if a turn required it', async () => {
  const { actions, emit, finish, sent, session, settled } = busySession('A');
  emit({ type: 'authRequired' });
  await finish(undefined);
  actions.authReReadAuthenticated();
  await settled();
  expect([sent(), session().authRequired]).toEqual([[], undefined]);
  actions.authLoginSucceeded();
  await settled();
  expect(sent()).toEqual(['A']);
});

it.each(['refused', 'aborted', new Error('gone')] as const)(
  'returns an unsent prompt to the queue, and waits: %s',
  async (outcome) => {
    const { finish, answer, queue, stored, sent, rows, session } = busySession('A', 'B');
    await finish();
    await answer(outcome);
    expect([queue(), stored(), sent(), rows(), session().streamPhase]).toEqual([
      ['A', 'B'],
      ['A', 'B'],
      ['A'],
      ['first'],
      'idle',
    ]);
  },
);

it('does not disturb the turn of another prompt when a refusal arrives late', async () => {
  const { id, actions, emit, finish, answer, session, queue } = busySession('A');
  await finish();
  emit({ type: 'streamStart' }, { type: 'error', text: 'Down' });
  await finish();
  actions.addUserMessage(id, 'typed');
  emit({ type: 'streamStart' });
  await answer('refused');
  expect([session().streamPhase, queue()]).toEqual(['streaming', ['A']]);
});

it('never resends a prompt whose turn had begun when the call failed', async () => {
  const { emit, finish, answer, queue, rows } = busySession('A');
  await finish();
  emit({ type: 'streamStart' });
  await answer(new Error('gone'));
  expect([queue(), rows()]).toEqual([[], ['first', 'A']]);
});

it('returns an unsendable prompt to the composer, and sends the next one immediately', async () => {
  const { finish, answer, queue, sent, rows, session } = busySession('A', 'B');
  await finish();
  await answer('unsendable');
  expect([sent(), queue(), rows(), session().draft]).toEqual([['A', 'B'], [], ['first', 'B'], 'A']);
});

it('holds the queue while its first prompt is being edited, and remembers the prompt’s place', async () => {
  const { id, actions, finish, sent, queue, stored, session, settled } = busySession('A', 'B', 'C');
  actions.popQueuedMessageForEdit(id, 'q-B');
  expect([session().draft, session().queueEditIndex]).toEqual(['B', 1]);
  actions.deleteQueuedMessage(id, 'q-A');
  await finish();
  expect([sent(), queue()]).toEqual([[], ['C']]);
  actions.enqueueMessage(id, queued('B2'));
  expect([stored(), session().queueEditIndex]).toEqual([['B2', 'C'], undefined]);

  const promoted = actions.promoteQueuedMessage(id, 'q-B2')!;
  actions.restoreQueuedMessage(id, promoted, 0, false);
  actions.restoreQueuedMessage(id, promoted, 0, false);
  expect(queue()).toEqual(['B2', 'C']);
  actions.restartQueueDrain(id);
  await settled();
  expect(sent()).toEqual(['B2']);
});

it('restores a stored queue after a restart, but never replaces its own queue with an older one', () => {
  const { id, actions, emit, session } = testSession();
  stubBridge();
  emit(loaded([{ type: 'user', content: 'Hi' }], { queuedMessages: [queued('A'), queued('B')] }));
  actions.deleteQueuedMessage(id, 'q-A');
  emit(loaded([{ type: 'user', content: 'Hi' }], { queuedMessages: [queued('A'), queued('B')] }));
  expect(session().queuedMessages).toEqual([queued('B')]);
});

it('keeps the stored queue of a session that is opened after the user has signed in', () => {
  const calls = stubBridge();
  const { id, actions, emit, session } = testSession();
  // Its tab is known, but its mode hasn't been on the screen yet.
  actions.setActiveSession(id);
  actions.authLoginSucceeded();
  emit(loaded([{ type: 'user', content: 'Hi' }], { queuedMessages: [queued('A')] }));
  expect([calls, session().queuedMessages]).toEqual([[], [queued('A')]]);
});

it('adds prompts that are queued while the conversation is loading to the stored queue', () => {
  const calls = stubBridge();
  const { id, actions, emit, session } = testSession();
  const conversation = loaded([{ type: 'user', content: 'Hi' }], { queuedMessages: [queued('A')], ...settings });
  actions.addUserMessage(id, 'first');
  actions.enqueueMessage(id, { ...queued('B'), modelId: 'default', permissionMode: 'yolo' });
  expect(calls).toEqual([]);
  emit(conversation);
  expect(calls).toEqual([['updateQueuedMessages', id, [queued('A'), queued('B')]]]);
  emit(conversation);
  expect(session().queuedMessages).toEqual([queued('A'), queued('B')]);
});

it.each([
  ['continues', 'has ended well', [false], ['A']],
  ['keeps', 'was stopped', [true], []],
  ['keeps', 'was stopped after another one', [false, true], []],
])('%s the stored queue when it arrives if a turn %s before', (_, _when, turns, prompts) => {
  const calls = stubBridge();
  const { actions, emit, session } = testSession();
  for (const aborted of turns) {
    emit({ type: 'streamStart' }, { type: 'streamToken', messageId: 'm', token: 'Done' });
    emit({ type: 'agentDone', aborted });
  }
  // This drops the conversations of all other sessions.
  actions.setActiveSession('other');
  emit({ ...loaded([]), sessionId: 'other' });
  expect(session().timeline).toEqual([]);
  emit(loaded([{ type: 'user', content: 'Hi' }], { queuedMessages: [queued('A'), queued('B')] }));
  const sent = calls.flatMap(([name, message]) => (name === 'send' ? [(message as { text: string }).text] : []));
  const waiting = session().queuedMessages.map(({ prompt }) => prompt);
  expect([sent, waiting]).toEqual([prompts, ['A', 'B'].slice(prompts.length)]);
});

it('sends queued prompts after a manual compaction, but not after one that was stopped', async () => {
  const { id, actions, emit, finish, sent, settled } = busySession();
  await finish();
  const compact = (stopped: boolean) => {
    emit({ type: 'agentActivity', event: { kind: 'compaction_start', reason: 'manual' } });
    if (stopped) actions.markCompactionAbortRequested(id);
    emit({ type: 'agentActivity', event: { kind: 'compaction_end' } });
    return settled();
  };
  actions.enqueueMessage(id, queued('A'));
  await compact(true);
  expect(sent()).toEqual([]);
  await compact(false);
  expect(sent()).toEqual(['A']);
});

describe('after a compaction that the agent has begun by itself', () => {
  const compact = (kind: 'compaction_start' | 'compaction_end', turnEndedAt?: number) =>
    ({ type: 'agentActivity', event: { kind, reason: 'threshold' }, startedAt: 2, turnEndedAt }) as const;

  it.each([
    ['sends a prompt that was submitted during it', 2, undefined, ['A']],
    ['does not send a prompt that has waited since a turn was stopped', 1, undefined, []],
    ['does not send a prompt whose turn was stopped during it, before the page was reloaded', 3, 4, []],
  ])('%s', async (_, queuedAt, turnEndedAt, prompts) => {
    const { id, actions, emit, finish, sent, settled } = busySession();
    await finish('cancelled', true);
    emit(compact('compaction_start', turnEndedAt));
    actions.enqueueMessage(id, { ...queued('A'), queuedAt });
    emit(compact('compaction_end'));
    await settled();
    expect(sent()).toEqual(prompts);
  });

  it('does not send a prompt that was submitted before its turn was stopped', async () => {
    const { id, actions, emit, finish, sent, settled } = busySession();
    emit(compact('compaction_start'));
    actions.enqueueMessage(id, { ...queued('A'), queuedAt: 3 });
    await finish('cancelled', true);
    emit(compact('compaction_end'));
    await settled();
    expect(sent()).toEqual([]);
  });
});

it.each([
  [false, ['A']],
  [true, []],
])('holds the queue during a compaction that outlasts the turn (aborted: %s)', async (aborted, prompts) => {
  const { id, actions, emit, finish, sent, settled } = busySession();
  emit({ type: 'agentActivity', event: { kind: 'compaction_start', reason: 'manual' } });
  actions.enqueueMessage(id, queued('A'));
  await finish();
  expect(sent()).toEqual([]);
  emit({ type: 'agentActivity', event: { kind: 'compaction_end', aborted } });
  await settled();
  expect(sent()).toEqual(prompts);
});

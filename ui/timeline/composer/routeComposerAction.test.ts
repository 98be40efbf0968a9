import { beforeEach, expect, it, vi } from 'vitest';
import type { ModelThinking } from '@/shared/types/capabilities';
import type { SessionMeta } from '@/shared/types/session';
import { loaded, stubBridge, testSession } from '@/ui/foundation/session/testing/testSession';
import { INITIAL_SESSION_CONFIG_STORE_STATE, useSessionConfigStore } from '@/ui/foundation/stores/sessionConfigStore';
import { useSessionDataStore } from '@/ui/foundation/stores/sessionDataStore';
import { stopWaitingForModel } from './modelSync';
import { changeModel, changePermissionMode, changeThinkingLevel, selectNextTurn } from './nextTurn';
import { makeQueuedMessage, routeComposerAction } from './routeComposerAction';
import { steerQueued } from './submitSteer';

const toast = vi.hoisted(() => vi.fn());
vi.mock('@/ui/foundation/toast', () => ({ showToast: toast }));

beforeEach(() => {
  vi.spyOn(console, 'error').mockImplementation(() => {});
  useSessionConfigStore.setState({ ...INITIAL_SESSION_CONFIG_STORE_STATE, steeringSupported: true });
});

/** Waits until the page has processed the replies of the main process. */
const settled = () => new Promise((resolve) => setTimeout(resolve));

const image = { path: 'a.png', mimeType: 'image/png', blobId: 'blob' };

/** A session with a draft. The test decides when the main process answers the calls in `calledLater`. */
function compose(draft = 'hello', calledLater = ['send', 'steer'], sessionId?: string) {
  const test = testSession(sessionId);
  const { id, store, actions, session, rows } = test;
  const settle: Record<string, { resolve(value?: unknown): void; reject(error: Error): void }> = {};
  const later = (name: string) => () => new Promise((resolve, reject) => (settle[name] = { resolve, reject }));
  const calls = stubBridge(Object.fromEntries(calledLater.map((name) => [name, later(name)])));
  const route = { store, sessionId: id, scope: 'chat', defaults: { model: 'm', permissionMode: 'default' } } as const;
  actions.setActiveSession(id);
  actions.setDraft(id, draft);
  return {
    ...test,
    route,
    settle,
    submit: (action: 'queue' | 'steer' = 'queue') => routeComposerAction(route, action),
    made: (name: string) => calls.filter(([call]) => call === name).map(([, ...args]) => args),
    state: () => ({
      draft: session().draft,
      rows: rows(),
      queue: session().queuedMessages.map(({ prompt }) => prompt),
    }),
  };
}

it('empties the composer immediately and queues the next prompt, even while the turn is still starting', async () => {
  const { submit, state, made, id, actions, settle, session, emit } = compose(' hello ');
  actions.addAttachment(id, image);
  submit();
  expect(state()).toEqual({ draft: '', rows: [' hello '], queue: [] });
  const context = { scope: 'chat', permissionMode: 'default', modelId: 'm', cwd: '' };
  expect([made('send'), session().attachments]).toEqual([
    [[{ id: expect.any(String), text: ' hello ', attachments: [image] }, context, id]],
    [],
  ]);
  actions.setDraft(id, 'second');
  submit('steer');
  expect(state()).toMatchObject({ draft: '', queue: ['second'] });
  emit(loaded([]), { type: 'streamStart' }, { type: 'agentDone', aborted: false, stopReason: 'end_turn' });
  settle.send!.resolve('delivered');
  await expect.poll(() => made('send')).toHaveLength(2);
  expect(state()).toEqual({ draft: '', rows: [' hello ', 'second'], queue: [] });
});

it('sends a prompt with the session’s own permission mode while the conversation is still loading', () => {
  useSessionDataStore.setState({ sessions: [{ id: 'listed', permissionMode: 'plan' } as SessionMeta] });
  const { submit, made, route } = compose('hello', ['send'], 'listed');
  expect(selectNextTurn(useSessionConfigStore.getState(), route).permissionMode).toBe('plan');
  submit();
  expect(made('send')).toMatchObject([[{ text: 'hello' }, { permissionMode: 'plan' }, 'listed']]);
});

it.each(['refused', 'aborted', 'unsendable', new Error('No agent')])(
  'returns the prompt to the composer if it started no turn: %s',
  async (end) => {
    const { submit, state, id, actions, settle, session } = compose();
    actions.addAttachment(id, image);
    submit();
    actions.setDraft(id, 'typed since');
    if (end instanceof Error) settle.send!.reject(end);
    else settle.send!.resolve(end);
    await expect.poll(state).toEqual({ draft: 'hello\ntyped since', rows: [], queue: [] });
    expect(session()).toMatchObject({ attachments: [image], awaitingResponse: false });
    expect(session().error?.text).toBe(end instanceof Error ? 'Error: No agent' : undefined);
  },
);

it('stops waiting but keeps the message if the connection is lost after the turn has started', async () => {
  const { submit, state, settle, session, emit } = compose();
  submit();
  emit({ type: 'streamStart' });
  settle.send!.reject(new Error('Connection lost'));
  await expect.poll(session).toMatchObject({ streamPhase: 'idle', awaitingResponse: false });
  expect(state()).toEqual({ draft: '', rows: ['hello'], queue: [] });
});

it('steers a running turn only once, and never adds what is typed next', async () => {
  const { submit, state, made, settle, id, actions, emit } = compose('Look right ');
  emit({ type: 'streamStart' });
  submit('steer');
  submit('steer');
  expect(state()).toEqual({ draft: '', rows: ['Look right'], queue: [] });
  expect(made('steer')).toEqual([[id, 'Look right', [], expect.any(String)]]);
  actions.setDraft(id, 'Next');
  settle.steer!.resolve({ status: 'injected' });
  emit({ type: 'steerAcknowledged', text: 'Look right' });
  submit();
  expect(state()).toEqual({ draft: '', rows: ['Look right'], queue: ['Next'] });
});

it('returns a steer that the agent refuses to the composer, before any text typed since', async () => {
  const { submit, state, settle, id, actions, emit } = compose('go on');
  emit({ type: 'streamStart' });
  submit('steer');
  actions.setDraft(id, 'Next');
  settle.steer!.reject(new Error('No agent'));
  await expect.poll(state).toEqual({ draft: 'go on\nNext', rows: [], queue: [] });
});

it('queues a draft with attachments instead of steering it, and does not steer it from the queue', () => {
  const { submit, state, made, id, store, actions, session, emit } = compose('look');
  emit({ type: 'streamStart' });
  actions.addAttachment(id, image);
  submit('steer');
  expect(toast).toHaveBeenCalledWith(
    'info',
    "Attachments can't be added to a running turn, so this message was queued.",
  );
  steerQueued(store, id, session().queuedMessages[0]!);
  expect([state(), made('steer')]).toEqual([{ draft: '', rows: [], queue: ['look'] }, []]);
  expect(session()).toMatchObject({ attachments: [], queuedMessages: [{ attachments: [image] }] });
});

it('restores a steer only once if it is returned before its reply arrives', async () => {
  const { submit, state, settle, emit } = compose('go on');
  emit({ type: 'streamStart' });
  submit('steer');
  emit(
    { type: 'streamCancelling', steerPrompt: 'go on', steerPrompts: ['go on'] },
    { type: 'agentDone', aborted: true },
  );
  settle.steer!.resolve({ status: 'injected' });
  await settled();
  expect(state()).toEqual({ draft: 'go on', rows: [], queue: [] });
});

it('returns a rejected steer to its place in the queue, and puts an edited prompt before the text in the composer', async () => {
  const { submit, state, settle, id, store, actions, session, emit } = compose('one');
  emit({ type: 'streamStart' });
  submit();
  for (const text of ['two', 'three']) {
    actions.setDraft(id, text);
    submit();
  }
  const [, second] = session().queuedMessages;
  steerQueued(store, id, second!);
  expect(state().queue).toEqual(['one', 'three']);
  settle.steer!.resolve({ status: 'rejected' });
  await expect.poll(() => state().queue).toEqual(['one', 'two', 'three']);
  actions.setDraft(id, 'typing');
  actions.popQueuedMessageForEdit(id, second!.id);
  expect(state()).toMatchObject({ draft: 'two\ntyping', queue: ['one', 'three'] });
  submit();
  expect(state()).toMatchObject({ draft: '', queue: ['one', 'two\ntyping', 'three'] });
});

it.each([
  ['accepted and its turn was stopped', ['echo', 'stop'], { rows: ['steer'], draft: '' }],
  ['accepted and its turn had ended', ['echo', 'done'], { rows: ['steer'], draft: '' }],
  ['dropped', ['drop'], { rows: [], draft: 'steer' }],
] as const)('keeps a queued prompt whose steer is confirmed only after it was %s', async (_, order, place) => {
  const { id, store, actions, emit, settle, session, state } = compose('');
  const events = {
    echo: { type: 'steerAcknowledged', text: 'steer' },
    stop: { type: 'streamCancelling' },
    done: { type: 'agentDone', aborted: false },
    drop: { type: 'steerQueueDropped', steering: ['steer'] as string[] },
  } as const;
  emit({ type: 'streamStart' });
  actions.enqueueMessage(
    id,
    makeQueuedMessage({ id: 'q', prompt: 'steer', attachments: [] }, { modelId: 'm', permissionMode: 'default' }),
  );
  steerQueued(store, id, session().queuedMessages[0]!);
  emit(...order.map((name) => events[name]));
  settle.steer!.resolve({ status: 'injected' });
  await settled();
  expect(state()).toEqual({ ...place, queue: [] });
});

it('restores queued prompts after a reload if the agent has not confirmed their steers', async () => {
  const { id, store, actions, emit, settle, session } = compose('');
  emit({ type: 'streamStart' });
  for (const prompt of ['answered', 'open']) {
    actions.enqueueMessage(
      id,
      makeQueuedMessage({ id: prompt, prompt, attachments: [] }, { modelId: 'm', permissionMode: 'default' }),
    );
    steerQueued(store, id, session().queuedMessages[0]!);
    if (prompt === 'answered') settle.steer!.resolve({ status: 'injected' });
    await settled();
  }
  vi.resetModules();
  const newPage = await import('@/ui/foundation/session/testing/testSession');
  newPage.stubBridge();
  const next = newPage.testSession(id);
  next.emit({ type: 'loadMessages', messages: [], context: { permissionMode: 'default', modelHistory: [] } });
  expect(next.session().draft).toBe('open');
});

it('sends the submitted prompt after a change of the model, in the latest mode, but nothing typed or attached since', async () => {
  const { route, submit, settle, made, id, actions, state, session, emit } = compose('hello', ['setModel', 'send']);
  changeModel(route, 'b');
  const chosen = () => selectNextTurn(useSessionConfigStore.getState(), route);
  expect(chosen()).toMatchObject({ modelId: 'b', isPending: true });
  submit();
  actions.setDraft(id, 'half a sen');
  actions.addAttachment(id, image);
  actions.setActiveSession('another');
  await expect.poll(() => made('setModel')).toEqual([['b', id]]);
  changePermissionMode(route, 'plan');
  expect([state(), made('send')]).toEqual([{ draft: 'half a sen', rows: ['hello'], queue: [] }, []]);
  settle.setModel!.resolve();
  await expect
    .poll(() => made('send'))
    .toMatchObject([[{ text: 'hello' }, { modelId: 'b', permissionMode: 'plan' }, id]]);
  expect([state().draft, session().attachments]).toEqual(['half a sen', [image]]);
  emit({ type: 'streamStart' });
  expect(chosen()).toMatchObject({ modelId: 'b', isPending: false });
});

it('knows the level of a turn that started before the agent reported any, and whether the selected one differs', () => {
  const { route, submit, emit } = compose();
  submit();
  emit({ type: 'streamStart' });
  const reportLevel = (currentValue: string) => {
    const thinking: ModelThinking = { availability: 'multiple', levels: ['low', 'high'], currentValue };
    const models = [{ modelId: 'm', name: 'M', thinking }];
    const { applyEvent } = useSessionConfigStore.getState();
    applyEvent({ type: 'sessionCapabilities', sessionId: route.sessionId, models, modelThinkingSupported: true });
  };
  const next = () => {
    const { modelId, thinkingLevel, isPending } = selectNextTurn(useSessionConfigStore.getState(), route);
    return [modelId, thinkingLevel, isPending];
  };
  reportLevel('low');
  expect(next()).toEqual(['m', 'low', false]);
  changeThinkingLevel(route, 'm', 'high');
  reportLevel('high');
  expect(next()).toEqual(['m', 'high', true]);
  changeThinkingLevel(route, 'm', 'low');
  reportLevel('low');
  expect(next()).toEqual(['m', 'low', false]);
  changeModel(route, 'b');
  expect(next()).toEqual(['b', null, true]);
  changeModel(route, 'm');
  expect(next()).toEqual(['m', 'low', false]);
});

it.each([
  ['fails', (test: ReturnType<typeof compose>) => test.settle.setModel!.reject(new Error('Unknown model'))],
  ['is never answered', () => vi.advanceTimersByTime(60_000)],
  ['takes long and the user stops', ({ id }: ReturnType<typeof compose>) => stopWaitingForModel(id)],
])('returns the prompt to the composer if the change of the model before it %s', async (_, end) => {
  vi.useFakeTimers({ toFake: ['setTimeout'] });
  const test = compose('hello', ['setModel', 'send']);
  const { route, submit, made, state } = test;
  changeModel(route, 'b');
  submit();
  await expect.poll(() => made('setModel')).toHaveLength(1);
  end(test);
  await expect.poll(state).toEqual({ draft: 'hello', rows: [], queue: [] });
  vi.useRealTimers();
  expect(made('send')).toEqual([]);
});

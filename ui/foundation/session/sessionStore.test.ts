// Selection, tabs and lists of a session store, and when it leaves its state unchanged.
import { expect, it } from 'vitest';
import type { MainEventOf } from '@/bridge/events';
import type { SessionMeta } from '@/shared/types/session';
import { attachmentKey } from '@/shared/utils/attachments';
import { route } from '../eventDispatcher';
import { useSubagentStore } from '../stores/subagentStore';
import { whileOpening } from './openRequests';
import { useChatStore } from './sessionStore';
import { stubBridge, testSession } from './testing/testSession';

const tab = (id: string) => ({ id, scope: 'chat', acpSessionId: `acp-${id}` }) as SessionMeta;

const tabState = (active: string | null, ...ids: string[]): MainEventOf<'tabState'> => ({
  type: 'tabState',
  scope: 'chat',
  tabs: ids.map((id) => tab(id)),
  activeSessionId: active,
  streamingSessionIds: [],
});

it.each([
  ['follows the main process while nothing is selected', [], undefined, tabState('a', 'a', 'b'), 'a'],
  ['keeps its own choice among the open tabs', ['a', 'b'], 'b', tabState('a', 'a', 'b'), 'b'],
  ['keeps a choice that has no tab yet', ['a'], 'new', tabState('a', 'a'), 'new'],
  ['leaves a tab that was closed', ['a', 'b'], 'b', tabState('a', 'a'), 'a'],
  ['clears the selection for a new chat', ['a'], 'a', tabState(null, 'a'), undefined],
] as const)('%s', (_, open, selected, event, expected) => {
  stubBridge();
  const { store, emit, actions } = testSession();
  store.setState({ openIds: open });
  actions.setActiveSession(selected);
  emit(event);
  expect(store.getState().activeSessionId).toBe(expected);
});

it('keeps what the user has chosen last when an older tab list arrives', async () => {
  const { store, emit, actions } = testSession();
  emit(tabState('a', 'a', 'b'));
  actions.setActiveSession('b');
  await whileOpening('b', async () => {
    emit(tabState('a', 'a'), tabState(null, 'a'));
    expect(store.getState().activeSessionId).toBe('b');
  });
  await whileOpening('a', async () => {
    // The user has chosen a project without sessions, which shows the composer for a new one.
    actions.setActiveSession(undefined);
    emit(tabState('a', 'a', 'b'));
    expect(store.getState().activeSessionId).toBeUndefined();
  });
  actions.startComposingNew();
  emit(tabState('a', 'a', 'b'));
  expect(store.getState()).toMatchObject({ activeSessionId: undefined, isComposingNew: true });
});

it('removes a deleted session under both of its ids', () => {
  for (const parent of ['a', 'b', 'acp-b']) useSubagentStore.getState().applyUpdate(parent, { sessionId: 'child' });
  const { setActiveSession, setDraft } = useChatStore.getState();
  setActiveSession('b');
  for (const id of ['a', 'b']) setDraft(id, 'typed');
  route({ type: 'sessionMetasChanged', sessions: [tab('a'), tab('b')] });
  expect(useChatStore.getState().activeSessionId).toBe('b');
  route({ type: 'sessionMetasChanged', sessions: [tab('a')] });
  expect(Object.keys(useSubagentStore.getState().parents)).toEqual(['a']);
  expect(useChatStore.getState().activeSessionId).toBeUndefined();
});

it('keeps several excerpts of the same file, even of the same lines if their text has changed', () => {
  const { id, store, actions } = testSession();
  const excerpts = [
    { path: '/x', startLine: 8, content: 'before' },
    { path: '/x', startLine: 8, content: 'after' },
    { path: '/x', startLine: 1, endLine: 2, content: 'before' },
  ];
  const attached = () => store.getState().sessions[id]!.attachments;
  actions.setActiveSession(id);
  for (const excerpt of [...excerpts, ...excerpts]) actions.addAttachment(id, excerpt);
  expect(attached()).toEqual(excerpts);
  actions.removeAttachment(id, attachmentKey(excerpts[0]!));
  expect(attached()).toEqual(excerpts.slice(1));
  actions.recoverBouncedDraft(id, { prompt: 'Compare', attachments: excerpts });
  expect(attached()).toEqual(excerpts);
});

it('returns the same state if nothing changes', () => {
  const { id, store, actions, emit } = testSession();
  actions.addAttachment(id, { path: 'x' });
  expect(store.getState().sessions).toEqual({});
  actions.addUserMessage(id, 'Hi');
  actions.addAttachment(id, { path: 'a', size: 1 });
  actions.addAttachment(id, { path: 'b' });
  actions.addAttachment(id, { path: 'a', size: 2 });
  expect(store.getState().sessions[id]!.attachments).toEqual([{ path: 'a', size: 2 }, { path: 'b' }]);
  const before = store.getState();
  actions.removeAttachment(id, 'x');
  actions.clearApproval(id);
  actions.dismissError(id);
  actions.setRatedSentiment(id, 'x', 'positive');
  actions.dropUndeliverableMessage(id, 'x');
  actions.setDraft('unknown', 'x');
  actions.authReReadAuthenticated();
  emit(
    { type: 'thinkDone', messageId: 'x' },
    { type: 'elicitationCancelled' },
    { type: 'notify', level: 'info', message: '' },
  );
  expect(store.getState()).toBe(before);
});

// Tests the chat mode with a main process whose replies each test controls.
import { act, cleanup, fireEvent, render, screen, within } from '@testing-library/react';
import { Profiler } from 'react';
import { afterEach, beforeAll, beforeEach, expect, it, vi } from 'vitest';
import type { SessionMeta } from '@/shared/types/session';
import type { NewSession } from '@/ui/composer/newSession';
import { type RoutedEvent, route } from '@/ui/foundation/eventDispatcher';
import { closeDialogs } from '@/ui/foundation/exitToConversation';
import { fetchParts } from '@/ui/foundation/kit/afterFirstScreen';
import { ChatModeSessionProvider } from '@/ui/foundation/session/modeSession';
import { useChatStore as store } from '@/ui/foundation/session/sessionStore';
import { loaded, newSessionDraft } from '@/ui/foundation/session/testing/testSession';
import { useSessionDataStore } from '@/ui/foundation/stores/sessionDataStore';
import { ViewSession } from '../shell/ViewSession';
import { ChatViewContainer } from './ChatViewContainer';
import { handleNewChat } from './newChat';
import { Sidebar } from './Sidebar';

type Answer = (...args: unknown[]) => unknown;
let answers: Record<string, Answer>;
let calls: unknown[][];
const callsOf = (name: string) => calls.filter(([called]) => called === name).map(([, ...args]) => args);

const INITIAL = store.getState();
beforeAll(fetchParts);
beforeEach(() => {
  store.setState(INITIAL, true);
  useSessionDataStore.setState(useSessionDataStore.getInitialState(), true);
  answers = {
    listProjects: () => [],
    // Returns the sessions that the test has announced.
    listAllSessionsMetas: () => [{ projectId: '', sessions: useSessionDataStore.getState().sessions }],
    listMissedRuns: () => [],
    getConfig: () => ({}),
    newSession: () => ({ sessionId: 'new' }),
    send: () => 'delivered',
  };
  calls = [];
  const operation =
    (name: string) =>
    async (...args: unknown[]) => {
      calls.push([name, ...args]);
      try {
        return { ok: true, data: await answers[name]?.(...args) };
      } catch (error) {
        return { ok: false, error: { code: 'UNKNOWN', message: (error as Error).message } };
      }
    };
  vi.stubGlobal(
    'vexel',
    new Proxy(
      { onMessage: () => () => {} },
      { get: (own, name: string) => own[name as 'onMessage'] ?? operation(name) },
    ),
  );
});
afterEach(() => {
  cleanup();
  vi.useRealTimers();
});

const chat = (id: string, fields: Partial<SessionMeta> = {}): SessionMeta =>
  ({
    id,
    title: id,
    scope: 'chat',
    projectId: '',
    createdAt: '2025-01-01T00:00:00Z',
    environment: { kind: 'local' },
    ...fields,
  }) as SessionMeta;
const run = (
  id: string,
  scheduledFor: number,
  outcome: 'running' | 'succeeded' | 'failed',
  fields: Partial<SessionMeta> = {},
) =>
  chat(id, {
    scheduledRun: { taskId: 't', taskName: `task ${id}`, scheduledFor, expiresAt: null, replied: false, outcome },
    ...fields,
  });

const emit = (...events: RoutedEvent[]) => act(() => events.forEach((event) => route(event)));
const tabState = (
  tabs: SessionMeta[],
  activeSessionId: string | null,
  streamingSessionIds: string[] = [],
): RoutedEvent => ({ type: 'tabState', scope: 'chat', tabs, activeSessionId, streamingSessionIds });
const show = () =>
  render(
    <ChatModeSessionProvider>
      <ChatViewContainer />
    </ChatModeSessionProvider>,
  );
const tabs = () => screen.getAllByRole('tab').map((tab) => tab.textContent);
const selected = () => screen.queryByRole('tab', { selected: true })?.textContent;
const click = (name: string, role = 'tab') => act(async () => screen.getByRole(role, { name }).click());

/** A reply that stays pending until the test settles it. */
function held<T = void>() {
  let settle: { resolve(value: T): void; reject(error: Error): void };
  const reply = new Promise<T>((resolve, reject) => (settle = { resolve, reject }));
  return {
    answer: () => reply,
    resolve: (value: T) => act(async () => settle.resolve(value)),
    reject: (error: Error) => act(async () => settle.reject(error)),
  };
}

const at = (day: number) => `2025-02-0${day}T00:00:00Z`;

it('shows no composer until it knows which chat is open, because typed text could disappear', async () => {
  const request = held();
  answers.requestTabState = request.answer;
  show();
  expect(screen.queryByRole('textbox')).toBeNull();
  emit(tabState([], null));
  await request.resolve();
  expect(screen.getByRole('textbox', { name: 'New chat prompt input' })).toBeTruthy();
});

it('marks a restored chat as seen once its conversation has been loaded', () => {
  render(<ViewSession />);
  emit(tabState([chat('a', { needsInput: true })], 'a'));
  expect(callsOf('markSessionSeen')).toEqual([]);
  emit({ type: 'loadMessages', sessionId: 'a', messages: [], context: { permissionMode: 'plan', modelHistory: [] } });
  expect(callsOf('markSessionSeen')).toEqual([['a']]);
});

it.each([
  { left: 'a chat', chats: [chat('a')] },
  { left: 'nothing', chats: [] },
])('moves the focus to the conversation when the last run is deleted and $left remains', async ({ chats }) => {
  show();
  emit(tabState([], null), { type: 'sessionMetasChanged', sessions: [...chats, run('r1', 1, 'succeeded')] });
  const prompt = await screen.findByRole('textbox');
  screen.getByRole('button', { name: 'Delete r1' }).focus();
  emit({ type: 'sessionMetasChanged', sessions: chats });
  expect(document.activeElement).toBe(prompt);
});

it('lists open chats, pinned ones first and then by last prompt, with their status, and scheduled runs separately', () => {
  show();
  expect(screen.queryByRole('navigation')).toBeNull();
  const open = [
    chat('old', { lastUserPromptAt: at(1) }),
    chat('never'),
    chat('new', { lastUserPromptAt: at(2), needsInput: true }),
    chat('pin', { pinned: true }),
    run('r1', 1, 'succeeded', { needsInput: true }),
  ];
  emit(tabState(open, 'old', ['old', 'r2']), {
    type: 'sessionMetasChanged',
    sessions: [
      ...open,
      run('r2', 2, 'succeeded'),
      run('r3', 3, 'failed', { needsInput: true }),
      run('r4', 4, 'running', { needsInput: true }),
      chat('elsewhere', { scope: 'code' }),
    ],
  });
  act(() => store.getState().recoverBouncedDraft('old', { prompt: 'again', attachments: [] }));
  expect(tabs()).toEqual(['pin', 'new', 'old', 'never']);
  // At the end of the row, a click on a mark would hit “Close”.
  expect(screen.getAllByRole('tab').map((tab) => tab.lastChild?.textContent)).toEqual(tabs());
  const marks = (row: HTMLElement) =>
    within(row)
      .queryAllByRole('img')
      .map((mark) => mark.title);
  expect(screen.getAllByRole('tab').map(marks)).toEqual([
    [],
    ['Needs you'],
    ['Running', 'Unsent draft recovered after sign-in required'],
    [],
  ]);
  const runs = screen.getAllByRole('button', { name: /^Open run/ });
  expect(runs.map((row) => [row.getAttribute('aria-label'), ...marks(row)])).toEqual([
    ['Open run task r4', 'Needs you'],
    ['Open run task r3', 'Failed'],
    ['Open run task r2'],
    ['Open run task r1', 'Needs you'],
  ]);
});

it('keeps the open chats in place after a prompt while the user points at them', () => {
  show();
  const chats = [chat('a', { lastUserPromptAt: at(2) }), chat('b', { lastUserPromptAt: at(1) })];
  emit(tabState(chats, 'a'));
  const sidebar = screen.getByRole('navigation');
  fireEvent.pointerEnter(sidebar);
  emit(tabState([chats[0]!, { ...chats[1]!, lastUserPromptAt: at(3) }], 'a'));
  expect(tabs()).toEqual(['a', 'b']);
  fireEvent.pointerLeave(sidebar);
  expect(tabs()).toEqual(['b', 'a']);
});

it('keeps the age of a scheduled run up to date', () => {
  vi.useFakeTimers();
  show();
  emit({ type: 'sessionMetasChanged', sessions: [run('r1', Date.now(), 'succeeded')] });
  screen.getByText('just now');
  act(() => void vi.advanceTimersByTime(2 * 60_000));
  screen.getByText('2m ago');
});

it('shows the chat that was clicked last, even if earlier clicks are answered later', async () => {
  const [a, b, c] = [chat('a'), chat('b'), chat('c')];
  show();
  emit(tabState([a, b, c], 'a'));
  act(() => store.getState().setDraft('c', 'typed'));
  const slow = { b: held(), c: held() };
  answers.switchTab = (id) => slow[id as 'b'].answer();
  await click('b');
  await click('c');
  expect(selected()).toBe('c');
  expect(callsOf('switchTab')).toEqual([['b'], ['c']]);
  emit(tabState([a, b, c], 'b'));
  await slow.b.resolve();
  expect(selected()).toBe('c');
  await slow.c.reject(new Error('This conversation cannot be read.'));
  expect(selected()).toBe('b');
  // When a chat is closed, the main process selects the next one.
  emit(tabState([a, c], 'c'));
  expect(selected()).toBe('c');
});

it('starts a new chat immediately, and ignores an outdated list of tabs', async () => {
  const [a, b] = [chat('a'), chat('b')];
  show();
  emit(tabState([a, b], 'a'));
  const opening = held();
  answers.switchTab = opening.answer;
  await click('b');
  await click('New chat', 'button');
  emit(tabState([a, b], 'b'));
  await opening.resolve();
  expect(selected()).toBeUndefined();
  expect(screen.getByRole('button', { name: 'New chat' }).getAttribute('aria-current')).toBe('true');
  expect(callsOf('startNewChat')).toEqual([['chat']]);
});

const sendFirst = () => {
  const draft = newSessionDraft(store);
  draft.write('Hello');
  return handleNewChat({
    scope: 'chat',
    draftId: draft.id,
    settings: { model: 'm', permissionMode: 'plan' },
  } as NewSession);
};
const words = (id: string) =>
  store.getState().sessions[id]?.timeline.map((row) => store.getState().sessions[id]!.messages.get(row.id)?.text);

it('sends the first prompt to a new chat, and moves text typed in the meantime to its composer', async () => {
  const made = held<{ sessionId: string }>();
  answers.newSession = made.answer;
  const turn = held<string>();
  answers.send = turn.answer;
  const sent = sendFirst();
  // This event arrives before the reply, when the chat has nothing to show yet.
  emit(tabState([chat('new')], 'new'));
  expect(store.getState().activeSessionId).toBeUndefined();
  const draft = newSessionDraft(store);
  draft.write('and more');
  await made.resolve({ sessionId: 'new' });
  expect(store.getState()).toMatchObject({ activeSessionId: 'new' });
  expect(draft.read()).toBe('');
  expect(store.getState().sessions.new).toMatchObject({ draft: 'and more', timelineHydrated: true });
  expect(words('new')).toEqual(['Hello']);
  expect(callsOf('send')).toEqual([
    [
      { id: expect.any(String), text: 'Hello' },
      { scope: 'chat', permissionMode: 'plan', modelId: 'm', cwd: '' },
      'new',
    ],
  ]);
  await turn.resolve('refused');
  await sent;
  expect(store.getState().sessions.new).toMatchObject({ draft: 'Hello\nand more', draftRecovered: true });
  expect(words('new')).toEqual([]);
});

it('stays in another chat that was opened while the new one was being created', async () => {
  const made = held<{ sessionId: string }>();
  answers.newSession = made.answer;
  const sent = sendFirst();
  store.getState().setActiveSession('other');
  const draft = newSessionDraft(store);
  draft.write('for later');
  await made.resolve({ sessionId: 'new' });
  await sent;
  expect(store.getState()).toMatchObject({ activeSessionId: 'other' });
  expect(draft.read()).toBe('for later');
  expect(words('new')).toEqual(['Hello']);
});

it.each([
  ['a new chat', null, 'new'],
  ['the empty chat on screen', 'a', 'a'],
])('sends the first prompt to %s, even if the user opens another one immediately', async (_, open, target) => {
  newSessionDraft(store).write('Hello');
  show();
  emit(tabState([chat('a'), chat('b')], open), { ...loaded([]), sessionId: 'a' });
  const button = await screen.findByLabelText('Send message');
  await act(async () => {
    fireEvent.click(button);
    store.getState().setActiveSession('b');
  });
  await expect.poll(() => words(target)).toEqual(['Hello']);
  expect([words('b'), store.getState().activeSessionId]).toEqual([[], 'b']);
});

it('switches between chats with the keyboard, and wraps around', async () => {
  show();
  emit(
    tabState(
      [chat('a', { lastUserPromptAt: at(3) }), chat('b', { lastUserPromptAt: at(2) }), run('r', 1, 'succeeded')],
      'r',
    ),
  );
  const press = (key: string, shiftKey = false) =>
    act(async () => void fireEvent.keyDown(window, { key, shiftKey, ctrlKey: true }));
  const seen: unknown[] = [];
  for (const shift of [false, true, true]) {
    await press('Tab', shift);
    seen.push(selected());
  }
  await press('K', true);
  expect([...seen, selected()]).toEqual(['a', 'b', 'a', undefined]);
});

it.each([
  ['Enter', ' Better ', [['a', 'Better']]],
  ['Enter', '  ', []],
  ['Escape', 'Better', []],
])('renames with %s and %j', async (key, text, expected) => {
  show();
  emit(tabState([chat('a')], 'a'));
  await click('Rename a', 'button');
  const field = screen.getByRole('textbox', { name: 'Rename session' });
  fireEvent.change(field, { target: { value: text } });
  fireEvent.keyDown(field, { key });
  expect(document.activeElement).toBe(screen.getByRole('tab'));
  expect(callsOf('renameSession')).toEqual(expected);
});

it.each([
  ['clicks elsewhere', (field: HTMLElement) => field.blur()],
  ['opens another conversation', closeDialogs],
])('ends the renaming when the user %s, but not when they switch to another window', async (_, leave) => {
  show();
  emit(tabState([chat('a')], 'a'));
  await click('Rename a', 'button');
  const field = screen.getByRole('textbox', { name: 'Rename session' });
  fireEvent.change(field, { target: { value: 'Better' } });
  // When another window receives the focus, a browser sends this event, but the field stays the active element.
  fireEvent.blur(field);
  expect([field.isConnected, callsOf('renameSession')]).toEqual([true, []]);
  act(() => leave(field));
  expect([field.isConnected, callsOf('renameSession')]).toEqual([false, [['a', 'Better']]]);
});

it('renders only the visible rows of a long history, and lets the keyboard reach all of them', async () => {
  show();
  const sessions = Array.from({ length: 10_000 }, (_, index) =>
    chat(`s${index}`, { createdAt: new Date(2025, 0, 1, 0, -index).toISOString() }),
  );
  emit({ type: 'sessionMetasChanged', sessions });
  await click('Saved sessions', 'button');
  const list = screen.getByRole('list', { name: 'Saved sessions' });
  const rows = () => within(list).getAllByRole('listitem');
  expect(rows().length).toBeLessThan(50);
  fireEvent.keyDown(list, { key: 'End' });
  expect(document.activeElement?.textContent).toBe('s9999');
  expect(rows().at(-1)!.getAttribute('aria-posinset')).toBe('10000');
  await click('Delete s9999', 'button');
  expect(callsOf('deleteSessionTab')).toEqual([['s9999']]);
  await click('Open s3', 'button');
  expect(callsOf('openSession')).toEqual([['s3']]);
  expect(screen.queryByRole('list', { name: 'Saved sessions' })).toBeNull();
});

it('ignores the second click of a double click in the history, which lands on the rows beneath it', async () => {
  show();
  const sessions = [chat('a'), chat('b'), run('r1', 1, 'succeeded')];
  emit({ type: 'sessionMetasChanged', sessions }, tabState(sessions.slice(0, 2), 'a'));
  for (const row of [screen.getByRole('tab', { name: 'b' }), screen.getByRole('button', { name: 'Open run task r1' })])
    await act(async () => void fireEvent.click(row, { detail: 2 }));
  expect([selected(), callsOf('openSession')]).toEqual(['a', []]);
});

it('leaves a gap for a deleted run until the pointer leaves the list or the user presses a key', () => {
  show();
  const change = (...times: number[]) =>
    emit({
      type: 'sessionMetasChanged',
      sessions: [chat('a'), ...times.map((time) => run(`r${time}`, time, 'succeeded'))],
    });
  change(1, 2, 3, 4);
  const list = () => screen.getByRole('list', { name: 'Scheduled' });
  const places = () =>
    Array.from(
      list().children,
      (row) => `${row.getAttribute('aria-posinset')}: ${row.querySelector('[data-row]')!.getAttribute('data-row')}`,
    );
  fireEvent.pointerMove(list());
  change(1, 2, 4, 5);
  expect(places()).toEqual(['1: r4', '3: r2', '4: r1']);
  fireEvent(list().parentElement!, new Event('pointerleave'));
  expect(places()).toEqual(['1: r5', '2: r4', '3: r2', '4: r1']);
  fireEvent.pointerMove(list());
  change(1, 4, 5);
  fireEvent.keyDown(list(), { key: 'a' });
  expect(places()).toEqual(['1: r5', '2: r4', '3: r1']);
  // No event reports that the pointer leaves a list that has disappeared.
  fireEvent.pointerMove(list());
  change();
  change(6);
  expect(places()).toEqual(['1: r6']);
});

it('keeps the focus in the open history when its last chat is deleted', async () => {
  show();
  emit({ type: 'sessionMetasChanged', sessions: [chat('a'), run('r1', 1, 'succeeded')] });
  await click('Saved sessions', 'button');
  screen.getByRole('button', { name: 'Delete a' }).focus();
  emit({ type: 'sessionMetasChanged', sessions: [run('r1', 1, 'succeeded')] });
  expect(document.activeElement?.textContent).toBe('No saved sessions.');
});

it('doesn’t rerender the sidebar for a token or a keystroke', () => {
  const onRender = vi.fn();
  emit(tabState([chat('a')], 'a', ['a']), { type: 'streamStart', sessionId: 'a' });
  render(
    <ChatModeSessionProvider>
      <Profiler id="sidebar" onRender={onRender}>
        <Sidebar />
      </Profiler>
    </ChatModeSessionProvider>,
  );
  onRender.mockClear();
  emit(
    { type: 'streamToken', sessionId: 'a', messageId: 'm', token: 'Hi' },
    { type: 'streamToken', sessionId: 'a', messageId: 'm', token: '!' },
  );
  act(() => store.getState().setDraft('a', 'x'));
  expect(onRender).not.toHaveBeenCalled();
});

it('says why the lists could not be loaded, and can load them again', async () => {
  answers.listAllSessionsMetas = () => Promise.reject(new Error('The disk is gone.'));
  await act(async () => void show());
  expect(screen.getByRole('alert').textContent).toContain('The disk is gone.');
  answers.listAllSessionsMetas = () => [];
  await click('Retry', 'button');
  expect(screen.queryByRole('alert')).toBeNull();
  expect(callsOf('listProjects')).toHaveLength(2);
});

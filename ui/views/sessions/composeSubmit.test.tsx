// Starting a code session. The tests control when the main process answers.
import { act, cleanup, fireEvent, render, screen } from '@testing-library/react';
import { $getRoot, getNearestEditorFromDOMNode } from 'lexical';
import { afterEach, beforeEach, describe, expect, it, onTestFinished, vi } from 'vitest';
import type { MainEvent } from '@/bridge/events';
import type { Project } from '@/shared/types/project';
import type { SessionMeta } from '@/shared/types/session';
import { imageReferenceTag as tag } from '@/shared/utils/imageReferences';
import { EmptyStateComposer } from '@/ui/composer/EmptyStateComposer';
import { route } from '@/ui/foundation/eventDispatcher';
import { CodeModeSessionProvider, useSessionStore } from '@/ui/foundation/session/modeSession';
import { useCodeSessionStore as store } from '@/ui/foundation/session/sessionStore';
import { openCommittedSession } from '@/ui/foundation/session/sessionStores';
import { newSessionDraft, stubBridge } from '@/ui/foundation/session/testing/testSession';
import { useProjectStore } from '@/ui/foundation/stores/projectStore';
import { INITIAL_SESSION_CONFIG_STORE_STATE, useSessionConfigStore } from '@/ui/foundation/stores/sessionConfigStore';
import { useSessionUiStore, type ActiveProjectView } from '@/ui/foundation/stores/sessionUiStore';
import { useUiStore } from '@/ui/foundation/stores/uiStore';
import { showToast } from '@/ui/foundation/toast';
import { AgentTimelineComposer } from '@/ui/timeline/composer/AgentTimelineComposer';
import { routeComposerAction } from '@/ui/timeline/composer/routeComposerAction';
import { startSession } from './composeSubmit';

vi.mock('@/ui/foundation/toast');

const project = (id: string, fields: Partial<Project> = {}): Project => ({
  id,
  name: id.toUpperCase(),
  folderPath: `/work/${id}`,
  repository: '',
  createdAt: 0,
  updatedAt: 0,
  ...fields,
});
const created = { id: 'new', scope: 'code', projectId: 'a', codeMode: 'chat' } as SessionMeta;

const LATER_CHOICES = { model: 'heron', permissionMode: 'plan' } as const;

/** A reply that stays pending until the test settles it. */
function held<T>() {
  let settle: { resolve(value: T): void; reject(error: Error): void };
  const reply = new Promise<T>((resolve, reject) => (settle = { resolve, reject }));
  return {
    answer: () => reply,
    resolve: (value: T) => act(async () => settle.resolve(value)),
    reject: (error: Error) => act(async () => settle.reject(error)),
  };
}

const INITIAL = store.getState();
let creation: ReturnType<typeof held<SessionMeta>>;
let turn: ReturnType<typeof held<string>>;
let images: ReturnType<typeof held<object>>[];
let calls: ReturnType<typeof stubBridge>;
const callsOf = (name: string) => calls.filter(([called]) => called === name).map(([, ...args]) => args);

beforeEach(() => {
  vi.clearAllMocks();
  vi.spyOn(console, 'error').mockImplementation(() => {});
  useProjectStore.setState({ projects: [project('a'), project('b')], defaultProject: undefined, loaded: true });
  useUiStore.setState({ activeAppMode: 'code' });
  // Changing the filter resets the project that the previous test chose.
  filterBy({ view: 'project', projectId: 'none' });
  filterBy({ view: 'all' });
  creation = held();
  turn = held();
  images = [];
  calls = stubBridge({
    createAndOpenSession: creation.answer,
    send: turn.answer,
    stageImageAttachment() {
      const image = held<object>();
      images.push(image);
      return image.answer();
    },
    prewarmCommandDiscovery: () => ({ cwd: null }),
    createProject: () => project('home', { isDefault: true }),
    getConfig: () => ({}),
    ptyList: () => [],
  });
});
afterEach(() => {
  // Drafts are kept outside the page's state, so delete them too.
  for (const id of ['new', ...Object.keys(store.getState().sessions)]) store.getState().setDraft(id, '');
  store.setState(INITIAL, true);
  useSessionConfigStore.setState(INITIAL_SESSION_CONFIG_STORE_STATE);
  cleanup();
});

const filterBy = (activeProject: ActiveProjectView) => act(() => useSessionUiStore.setState({ activeProject }));
const drafts = () => ['a', 'b'].map((projectId) => newSessionDraft(store, projectId).read());
const write = (text: string, projectId = 'a') => act(() => newSessionDraft(store, projectId).write(text));
const words = () =>
  store.getState().sessions.new?.timeline.map(({ id }) => store.getState().sessions.new!.messages.get(id)?.text);

function CodeView() {
  const showsComposer = useSessionStore((state) => state.isComposingNew || !state.activeSessionId);
  return showsComposer && <EmptyStateComposer mode="code" onSubmit={startSession} />;
}
const show = () =>
  render(
    <CodeModeSessionProvider>
      <CodeView />
    </CodeModeSessionProvider>,
  );
const pressSend = () => act(async () => void fireEvent.click(screen.getByLabelText('Send message')));
/** A session on the screen waits for its terminal. On a slow computer, this would end during one of the next tests. */
async function createInTerminal(): Promise<void> {
  vi.useFakeTimers({ toFake: ['setTimeout'] });
  onTestFinished(() => void vi.useRealTimers());
  await creation.resolve({ ...created, codeMode: 'cli' });
}
const choose = async (name: RegExp) => {
  fireEvent.keyDown(screen.getByRole('button', { name: /^Project: / }), { key: 'Enter' });
  await act(async () => void fireEvent.click(await screen.findByRole('menuitem', { name })));
};
const tabs: MainEvent = {
  type: 'tabState',
  scope: 'code',
  tabs: [created],
  activeSessionId: 'new',
  streamingSessionIds: [],
};

it('creates one session for a prompt, and keeps the composer until the session can show the prompt', async () => {
  filterBy({ view: 'project', projectId: 'b' });
  show();
  await choose(/^A/);
  write(' Fix it \nnow');
  await pressSend();
  write('and more');
  await pressSend();
  // This event arrives before the reply, when the session has nothing to show yet.
  act(() => route(tabs));
  screen.getByText('Preparing your session…');

  await creation.resolve(created);
  expect(callsOf('createAndOpenSession')).toEqual([
    [
      {
        promptId: expect.any(String),
        projectId: 'a',
        title: 'Fix it',
        firstPrompt: ' Fix it \nnow',
        scope: 'code',
        permissionMode: 'default',
        model: 'vexel-dev/auto',
        environment: { kind: 'local' },
        isWorktree: true,
        baseRef: 'HEAD',
      },
    ],
  ]);
  expect(callsOf('send')).toEqual([
    [
      { id: expect.any(String), text: ' Fix it \nnow' },
      expect.objectContaining({ permissionMode: 'default', modelId: 'vexel-dev/auto' }),
      'new',
    ],
  ]);
  expect(store.getState()).toMatchObject({ activeSessionId: 'new', isComposingNew: false });
  expect(drafts()).toEqual(['', '']);
  expect(store.getState().sessions.new).toMatchObject({ draft: 'and more', timelineHydrated: true });
  expect([words(), screen.queryByRole('textbox')]).toEqual([[' Fix it \nnow'], null]);
  expect(useSessionUiStore.getState().activeProject).toEqual({ view: 'project', projectId: 'a' });
});

describe('completes the next prompt with images that arrive after the session', () => {
  const files = [new File(['1'], 'image.png')];
  const drop = () => fireEvent.drop(screen.getByRole('textbox'), { dataTransfer: { files, types: ['Files'] } });
  const queue = () => store.getState().sessions.new?.queuedMessages;
  /** Presses Enter, and then lets the images arrive in this order. */
  async function sendBefore(...blobIds: string[]): Promise<void> {
    await act(async () => void fireEvent.keyDown(screen.getByRole('textbox'), { key: 'Enter' }));
    for (const blobId of blobIds) {
      await expect.poll(() => images.length).toBeGreaterThan(0);
      expect(queue()).toEqual([]);
      await images.shift()!.resolve({ blobId, mimeType: 'image/png' });
    }
  }

  function showBoth(): void {
    show();
    render(
      <CodeModeSessionProvider>
        <AgentTimelineComposer />
      </CodeModeSessionProvider>,
    );
  }

  beforeEach(async () => {
    showBoth();
    write('Fix it');
    await pressSend();
    write('Look');
  });

  it('one that was being attached, and one that the user was still choosing, after a look at another mode', async () => {
    cleanup();
    showBoth();
    const picker = document.querySelector<HTMLInputElement>('input[type=file]')!;
    drop();
    await creation.resolve(created);
    Object.defineProperty(picker, 'files', { value: files });
    act(() => void picker.dispatchEvent(new Event('change')));
    await sendBefore('dropped', 'chosen');
    await expect
      .poll(queue)
      .toMatchObject([
        { prompt: `Look ${tag(1)} ${tag(2)} `, attachments: [{ blobId: 'dropped' }, { blobId: 'chosen' }] },
      ]);
  });

  it('one from each composer, if the user has opened the unfinished session', async () => {
    drop();
    await expect.poll(() => images.length).toBe(1);
    act(() => store.getState().setActiveSession('new'));
    act(() => store.getState().setDraft('new', 'Test'));
    drop();
    await expect.poll(() => images.length).toBe(2);
    await creation.resolve(created);
    await sendBefore('here', 'there');
    await expect
      .poll(queue)
      .toMatchObject([
        { prompt: `Look ${tag(1)} \nTest ${tag(2)} `, attachments: [{ blobId: 'here' }, { blobId: 'there' }] },
      ]);
  });
});

describe('the settings of a session that is being created', () => {
  const mode = () => store.getState().sessions[newSessionDraft(store, 'a').id]!.choices?.permissionMode;
  const areFixed = () =>
    screen.getAllByRole<HTMLButtonElement>('button', { name: /^Loading mod/ }).map(({ disabled }) => disabled);
  beforeEach(async () => {
    show();
    await choose(/^A/);
    write('Fix it');
    act(() => store.getState().choose(newSessionDraft(store, 'a').id, { permissionMode: 'yolo' }));
    await pressSend();
  });

  it('are those of its prompt, even after a look at another mode and another project', async () => {
    cleanup();
    show();
    await choose(/^B/);
    expect(areFixed()).toEqual([false, false]);
    await choose(/^A/);
    expect([mode(), ...areFixed()]).toEqual(['yolo', true, true]);
    await creation.resolve(created);
    expect(callsOf('send')).toMatchObject([[{ text: 'Fix it' }, { permissionMode: 'yolo' }, 'new']]);
  });

  it('return with the prompt if the session could not be created, and can then be changed', async () => {
    expect(areFixed()).toEqual([true, true]);
    await creation.reject(new Error('The folder is gone.'));
    expect([mode(), ...areFixed(), ...drafts()]).toEqual(['yolo', false, false, 'Fix it', '']);
  });
});

it('keeps the next prompt and its settings out of the session that is still being created', async () => {
  show();
  await choose(/^A/);
  write('First');
  await pressSend();
  act(() => store.getState().startComposingNew());
  expect(screen.queryByText('Preparing your session…')).toBeNull();
  write('Second');
  act(() => store.getState().choose(newSessionDraft(store, 'a').id, { permissionMode: 'yolo' }));
  await creation.resolve(created);
  expect(words()).toEqual(['First']);
  expect([store.getState().isComposingNew, ...drafts()]).toEqual([true, 'Second', '']);
  await pressSend();
  expect(callsOf('createAndOpenSession')).toMatchObject([
    [{ firstPrompt: 'First', permissionMode: 'default' }],
    [{ firstPrompt: 'Second', permissionMode: 'yolo' }],
  ]);
  expect(callsOf('setPermissionMode')).toEqual([]);
});

it('keeps text typed after the prompt for the next session if the agent works in a terminal, which has no composer', async () => {
  show();
  write('Fix it');
  await pressSend();
  write('and more');
  await createInTerminal();
  expect([store.getState().activeSessionId, ...drafts()]).toEqual(['new', 'and more', '']);
  expect(callsOf('send')).toEqual([]);
});

it('keeps the attachments in the chat if the agent works in a terminal, which only receives the text', async () => {
  const log = { path: '/blobs/1', name: 'pasted-text.txt', blobId: '1' };
  show();
  write('Why does this fail?');
  act(() => store.getState().addAttachment(newSessionDraft(store, 'a').id, log));
  await pressSend();
  await createInTerminal();
  expect(store.getState().sessions.new).toMatchObject({ draft: '', attachments: [log] });
});

it.each(['refused', 'unsendable'])(
  'returns a first prompt that was %s to the composer of its session',
  async (outcome) => {
    show();
    write('Fix it');
    await pressSend();
    await creation.resolve(created);
    await turn.resolve(outcome);
    expect(words()).toEqual([]);
    expect(store.getState().sessions.new).toMatchObject({ draft: 'Fix it', draftRecovered: true });
  },
);

it('returns a prompt to its project if the session could not be created, and reports the reason once', async () => {
  show();
  write('Fix it');
  await pressSend();
  await choose(/^B/);
  write('other words', 'b');
  await creation.reject(new Error('The folder is gone.'));
  expect(drafts()).toEqual(['Fix it', 'other words']);
  expect(vi.mocked(showToast).mock.calls).toEqual([['error', expect.stringContaining('The folder is gone.')]]);
  expect(callsOf('send')).toEqual([]);
  expect(screen.getByRole('button', { name: 'Project: B' })).toBeTruthy();
});

it.each([
  ['another session', 'other'],
  ['a project without sessions', undefined],
])('continues in the background if the user opens %s and leaves the mode', async (_, opened) => {
  filterBy({ view: 'project', projectId: 'a' });
  show();
  write('Fix it');
  await pressSend();
  act(() => store.getState().setActiveSession('other'));
  filterBy({ view: 'project', projectId: 'b' });
  act(() => store.getState().setActiveSession(opened));
  write('for later');
  cleanup();
  await creation.resolve(created);
  expect(words()).toEqual(['Fix it']);
  expect([store.getState().activeSessionId, ...drafts()]).toEqual([opened, 'for later', '']);
  expect(useSessionUiStore.getState().activeProject).toEqual({ view: 'project', projectId: 'b' });
});

it('opens the new session if the user was in another mode while it was being created', async () => {
  show();
  await choose(/^B/);
  write('Fix it', 'b');
  await pressSend();
  cleanup();
  await creation.resolve({ ...created, projectId: 'b' });
  expect(store.getState().activeSessionId).toBe('new');
});

it.each([
  ['opened another session', () => store.getState().setActiveSession('other')],
  ['switched to the chats', () => useUiStore.setState({ activeAppMode: 'chat' })],
  ['minimised the window', () => vi.spyOn(document, 'hidden', 'get').mockReturnValue(true)],
])('starts the agent in a terminal even if the user has %s in the meantime', async (_what, leave) => {
  const chosen = { model: 'heron', permissionMode: 'plan' } as const;
  show();
  write('Fix it');
  act(() => store.getState().choose(newSessionDraft(store, 'a').id, chosen));
  await pressSend();
  onTestFinished(() => void vi.restoreAllMocks());
  act(() => void leave());
  await creation.resolve({ ...created, codeMode: 'cli' });
  expect(callsOf('ptyCreateCli')).toEqual([['new', { cols: 80, rows: 24, ...chosen }]]);
});

it('starts the agent in a terminal if the user leaves before the terminal becomes visible', async () => {
  show();
  write('Fix it');
  await pressSend();
  await createInTerminal();
  act(() => store.getState().setActiveSession('other'));
  expect(callsOf('ptyCreateCli')).toEqual([]);
  await act(() => vi.runAllTimersAsync());
  expect(callsOf('ptyCreateCli')).toHaveLength(1);
});

it('opens the new session if another one, which the user has clicked in the meantime, could not be opened', async () => {
  show();
  write('Fix it');
  await pressSend();
  write('and more');
  await act(() => openCommittedSession('code', 'broken', () => Promise.reject(new Error('The file is damaged.'))));
  screen.getByText('Preparing your session…');
  await creation.resolve(created);
  expect([store.getState().activeSessionId, store.getState().sessions.new?.draft]).toEqual(['new', 'and more']);
});

it('keeps the project that another mode shows by then, even if the user has opened the unfinished session', async () => {
  show();
  write('Fix it');
  await pressSend();
  act(() => store.getState().setActiveSession('new'));
  useUiStore.setState({ activeAppMode: 'design' });
  filterBy({ view: 'project', projectId: 'b' });
  await creation.resolve(created);
  expect(useSessionUiStore.getState().activeProject).toEqual({ view: 'project', projectId: 'b' });
});

it('doesn’t switch away from text that is being typed for another project, and can send that text too', async () => {
  show();
  await choose(/^A/);
  write('Fix it');
  await pressSend();
  await choose(/^B/);
  write('other words', 'b');
  await creation.resolve(created);
  expect(words()).toEqual(['Fix it']);
  expect([store.getState().isComposingNew, ...drafts()]).toEqual([true, '', 'other words']);
  await pressSend();
  expect(callsOf('createAndOpenSession')).toMatchObject([[{ projectId: 'a' }], [{ projectId: 'b' }]]);
});

describe('in an unfinished session that the user opens', () => {
  const open = async () => {
    show();
    write('Fix it');
    await pressSend();
    write('and more');
    const { firstPrompts, applyEvent, setActiveSession } = store.getState();
    const context = { ...LATER_CHOICES, modelId: LATER_CHOICES.model, modelHistory: [] };
    const promptId = firstPrompts[0]!.id;
    act(() => {
      applyEvent({ type: 'loadMessages', sessionId: 'new', messages: [], context });
      for (const _time of ['opened', 'created'])
        applyEvent({ type: 'showFirstPrompt', promptId, sessionId: 'new', scope: 'code' });
      setActiveSession('new');
    });
  };

  it('shows the prompt, and sends it once and before anything that is sent there', async () => {
    await open();
    expect(words()).toEqual(['Fix it']);
    act(() => {
      store.getState().setDraft('new', 'Test it');
      const defaults = { model: 'm', permissionMode: 'default' } as const;
      routeComposerAction({ store, sessionId: 'new', scope: 'code', defaults }, 'queue');
      store.getState().setDraft('new', 'typed there');
    });
    await creation.resolve(created);
    expect(words()).toEqual(['Fix it']);
    expect(store.getState().sessions.new).toMatchObject({
      draft: 'and more\ntyped there',
      queuedMessages: [{ prompt: 'Test it' }],
    });
    // The settings chosen there belong to the session.
    expect(callsOf('send')).toMatchObject([[{ text: 'Fix it' }, { permissionMode: 'plan', modelId: 'heron' }, 'new']]);
  });

  it.each(['created', 'not created'])('keeps the prompt in its composer if the user stops it: %s', async (outcome) => {
    await open();
    act(() => store.getState().stopFirstPrompt('new'));
    await (outcome === 'created' ? creation.resolve(created) : creation.reject(new Error('The folder is gone.')));
    expect([words(), store.getState().sessions.new?.draft, ...drafts()]).toEqual([[], 'Fix it', 'and more', '']);
    expect(callsOf('send')).toEqual([]);
  });

  it('removes the prompt if it returns to its composer, because the session could not be created', async () => {
    await open();
    await creation.reject(new Error('The folder is gone.'));
    expect([words(), ...drafts()]).toEqual([[], 'Fix it\nand more', '']);
    expect(store.getState().sessions.new).toMatchObject({ awaitingResponse: false, draft: '' });
  });
});

it('moves the text typed for a deleted project to Home, not into another project’s prompt', async () => {
  const home = newSessionDraft(store, 'home');
  show();
  await choose(/^B/);
  write('for B', 'b');
  await pressSend();
  write('and more', 'b');
  write('for A', 'a');
  act(() => useProjectStore.setState({ projects: [project('a')] }));
  expect([...drafts(), home.read()]).toEqual(['for A', '', 'and more']);
  await creation.reject(new Error('The session was deleted.'));
  expect([...drafts(), home.read()]).toEqual(['for A', '', 'for B\nand more']);
  expect(screen.getByRole('button', { name: 'Project: Home' })).toBeTruthy();
});

it('keeps text from before a restart with its project until the projects are loaded', () => {
  useProjectStore.setState({ projects: [], loaded: false });
  write('for B', 'b');
  show();
  expect(drafts()).toEqual(['', 'for B']);
});

it('creates the default project with the first session that needs it', async () => {
  show();
  await choose(/^Home/);
  write('Look around', 'home');
  await pressSend();
  expect(callsOf('createProject')).toEqual([[{ name: 'Home', isDefault: true }]]);
  expect(callsOf('createAndOpenSession')).toMatchObject([[{ projectId: 'home' }]]);
});

it('preselects the project that the lists show, until the user chooses one or types', async () => {
  const chosen = () => screen.getByRole('button', { name: /^Project: / }).textContent;
  const home = project('home', { name: 'Home', isDefault: true });
  useProjectStore.setState({ projects: [home] });
  show();
  const seen = [chosen()];
  act(() => useProjectStore.setState({ projects: [home, project('a'), project('b')] }));
  seen.push(chosen());
  for (const projectId of ['b', 'home']) {
    filterBy({ view: 'project', projectId });
    seen.push(chosen());
  }
  await choose(/^B/);
  filterBy({ view: 'project', projectId: 'home' });
  seen.push(chosen());
  filterBy({ view: 'all' });
  seen.push(chosen());
  const editor = getNearestEditorFromDOMNode(screen.getByRole('textbox'))!;
  await act(async () => editor.update(() => $getRoot().selectEnd().insertText('Fix it')));
  act(() => useProjectStore.setState({ projects: [project('c'), project('a')] }));
  seen.push(chosen());
  // After visiting another mode, the user returns to the text they were typing.
  cleanup();
  show();
  seen.push(chosen());
  expect(seen).toEqual(['Home', 'A', 'B', 'Home', 'B', 'A', 'A', 'A']);
  expect(callsOf('prewarmCommandDiscovery').at(-1)).toEqual([{ scope: 'code', projectId: 'a', isWorktree: true }]);
});

it('keeps the composer while the user is choosing from a menu', async () => {
  show();
  write('Fix it');
  await pressSend();
  fireEvent.keyDown(screen.getByRole('button', { name: 'Project: A' }), { key: 'Enter' });
  const choice = await screen.findByRole('menuitem', { name: /^A/ });
  await creation.resolve(created);
  expect([words(), store.getState().isComposingNew]).toEqual([['Fix it'], true]);
  fireEvent.click(choice);
  await expect.poll(() => store.getState().activeSessionId).toBe('new');
});

it('replaces the composer only when the user pauses between the words of an input method', async () => {
  vi.useFakeTimers({ toFake: ['setTimeout', 'performance'] });
  onTestFinished(() => void vi.useRealTimers());
  const isReplaced = () => store.getState().activeSessionId === 'new';
  const wait = (ms: number) => act(() => vi.advanceTimersByTimeAsync(ms));
  show();
  write('Fix it');
  await pressSend();
  const field = screen.getByRole('textbox');
  fireEvent.compositionStart(field);
  await creation.resolve(created);
  await wait(5000);
  expect([words(), isReplaced()]).toEqual([['Fix it'], false]);
  fireEvent.compositionEnd(field);
  await wait(500);
  fireEvent.compositionStart(field);
  fireEvent.compositionEnd(field);
  await wait(900);
  expect(isReplaced()).toBe(false);
  await wait(200);
  expect(isReplaced()).toBe(true);
});

import { act, cleanup, fireEvent, render, screen } from '@testing-library/react';
import { KEY_ENTER_COMMAND } from 'lexical';
import { createRef, type ReactNode } from 'react';
import { afterEach, beforeEach, expect, it, vi } from 'vitest';
import { COMPOSER_GESTURE_BINDINGS } from '@/shared/constants/preferences';
import type { FileAttachment } from '@/shared/types/attachment';
import { ChatModeSessionProvider } from '@/ui/foundation/session/modeSession';
import { arrivingAttachment } from '@/ui/foundation/session/draftAttachments';
import { useChatStore } from '@/ui/foundation/session/sessionStore';
import { newSessionDraft, stubBridge, testSession } from '@/ui/foundation/session/testing/testSession';
import { Dialog, DialogContent, DialogTitle } from '@/ui/foundation/kit/Dialog';
import { useSessionConfigStore } from '@/ui/foundation/stores/sessionConfigStore';
import { useUiStore } from '@/ui/foundation/stores/uiStore';
import { handleNewChat } from '@/ui/views/chat/newChat';
import { attachFiles } from './attachFiles';
import { Composer, type ComposerProps } from './Composer';
import type { RichEditorHandle } from './editor/RichEditor';
import { EmptyStateComposer } from './EmptyStateComposer';
import { PermissionModeSelector } from './selectors/PermissionModeSelector';

const toast = vi.hoisted(() => vi.fn());
vi.mock('@/ui/foundation/toast', () => ({ showToast: toast }));

beforeEach(() => {
  vi.spyOn(console, 'error').mockImplementation(() => {});
  toast.mockClear();
});
afterEach(cleanup);

function compose(props: Partial<ComposerProps>) {
  const called: string[] = [];
  const editorRef = createRef<RichEditorHandle>();
  const call = (name: string) => () => void called.push(name);
  const element = (more?: Partial<ComposerProps>) => (
    <Composer
      scope="chat"
      editorRef={editorRef}
      value="hello"
      onSubmit={call('submit')}
      onSteer={call('steer')}
      onAbort={call('abort')}
      {...props}
      {...more}
    />
  );
  const { rerender } = render(element());
  return {
    called,
    change: (more: Partial<ComposerProps>) => rerender(element(more)),
    press: (modifier: KeyboardEventInit = {}) =>
      act(
        async () =>
          void editorRef
            .current!.getEditor()
            .dispatchCommand(KEY_ENTER_COMMAND, new KeyboardEvent('keydown', { key: 'Enter', ...modifier })),
      ),
  };
}

const steerFirst = COMPOSER_GESTURE_BINDINGS['steer-on-enter'];

it.each([
  { name: 'Enter', props: {}, key: {}, called: ['submit'] },
  { name: 'Ctrl+Enter', props: {}, key: { ctrlKey: true }, called: ['steer'] },
  { name: '⌘Enter', props: {}, key: { metaKey: true }, called: ['steer'] },
  { name: 'Enter if it steers', props: { keyBinding: steerFirst }, key: {}, called: ['steer'] },
  { name: 'Ctrl+Enter if it queues', props: { keyBinding: steerFirst }, key: { ctrlKey: true }, called: ['submit'] },
  {
    name: 'Ctrl+Enter without steering',
    props: { onSteer: undefined },
    key: { ctrlKey: true },
    called: ['submit'],
  },
  { name: 'Enter that is held down', props: {}, key: { repeat: true }, called: [] },
  { name: 'Enter without text', props: { value: ' \n' }, key: {}, called: [] },
  { name: 'Enter while the turn is being stopped', props: { canSubmit: false }, key: {}, called: [] },
  { name: 'Enter in a disabled composer', props: { disabled: true }, key: {}, called: [] },
])('$name calls $called', async ({ props, key, called: expected }) => {
  const { called, press } = compose(props);
  await press(key);
  expect(called).toEqual(expected);
});

it.each([
  { value: '/compact', called: [], compacted: [[undefined]] },
  { value: '/compact  keep names\n', called: [], compacted: [['keep names']] },
  { value: '/compacted', called: ['steer'], compacted: [] },
  { value: ' /compact', called: ['steer'], compacted: [] },
  { value: '/compact', isTaken: false, called: ['steer'], compacted: [] },
])('recognises whether $value is a compaction command: $compacted', async ({ value, isTaken = true, ...expected }) => {
  const [onCompactCommand, onChange] = [vi.fn(), vi.fn()];
  const { called, press } = compose({ value, onChange, ...(isTaken && { onCompactCommand }) });
  await press({ ctrlKey: true });
  expect({ called, compacted: onCompactCommand.mock.calls }).toEqual(expected);
  expect(onChange.mock.calls).toEqual(expected.compacted.map(() => ['']));
});

it.each([
  ['/bug', ''],
  ['/bug  it froze \n', 'it froze'],
  ['/bugs', undefined],
  [' /bug', undefined],
])('recognises whether %j is a bug report: %j', async (value, message) => {
  const onChange = vi.fn();
  const { called, press } = compose({ value, onChange });
  await press({ ctrlKey: true });
  const isTaken = message !== undefined;
  expect(useUiStore.getState().bugReportPrefill).toEqual(isTaken ? { message, reportType: 'bug' } : undefined);
  expect({ called, emptied: onChange.mock.calls }).toEqual(
    isTaken ? { called: [], emptied: [['']] } : { called: ['steer'], emptied: [] },
  );
  useUiStore.getState().setBugReportOpen(false);
});

it('shows what its buttons and keys do', () => {
  const { change, called } = compose({});
  const labels = () => screen.getAllByRole('button').map((button) => button.getAttribute('aria-label'));
  expect(labels()).toEqual(['Attach files', 'Send message']);
  change({ isStreaming: true, steeringSupported: true });
  expect(labels()).toEqual(['Attach files', 'Stop generating', 'Queue message']);
  expect(screen.getByText('Enter to queue · Ctrl+Enter to steer')).toBeTruthy();
  fireEvent.click(screen.getByLabelText('Stop generating'));
  fireEvent.click(screen.getByLabelText('Queue message'));
  expect(called).toEqual(['abort', 'submit']);
  change({ queueing: true });
  expect([labels(), screen.queryByText('Enter to queue') !== null]).toEqual([['Attach files', 'Queue message'], true]);
});

it('attaches files one at a time under unique names, and sends nothing until then', async () => {
  const { id, store, session } = testSession();
  store.getState().setActiveSession(id);
  store.getState().addAttachment(id, { path: 'a.png' });
  const stored: string[] = [];
  let finish = () => {};
  const onAttachFile = ({ name }: File) => {
    stored.push(name);
    if (name === 'folder') return Promise.reject(new Error("It's a folder."));
    return new Promise<FileAttachment>((resolve) => (finish = () => resolve({ path: name, content: '' })));
  };
  const onAttachFiles = (files: readonly File[]) => attachFiles(store, id, files, onAttachFile);
  const onRemoveAttachment = (key: string) => store.getState().removeAttachment(id, key);
  const { press, called, change } = compose({ onAttachFiles, onRemoveAttachment });
  store.subscribe(() => change({ attachments: session().attachments }));
  const files = ['a.png', 'a.png', 'folder', 'never'].map((name) => new File(['1'], name));
  const dataTransfer = { files, types: ['Files'] };
  // False if the event was handled.
  expect(fireEvent.dragEnter(screen.getByRole('textbox'), { dataTransfer })).toBe(false);
  fireEvent.drop(screen.getByRole('textbox'), { dataTransfer });
  await expect.poll(() => stored).toEqual(['a.png']);
  await press();
  expect(called).toEqual([]);
  await act(async () => finish());
  await act(async () => finish());
  await expect.poll(() => toast).toHaveBeenCalledWith('error', "It's a folder.");
  expect(stored).toEqual(['a.png', 'a.png', 'folder']);
  expect(session().attachments.map(({ path }) => path)).toEqual(['a.png', 'a (1).png', 'a (2).png']);
  expect(called).toEqual([]);
  await press();
  expect(called).toEqual(['submit']);
});

it('shows a single spinner for all files that are being stored, because a hundred would slow down the browser', () => {
  compose({ attachments: ['a.png', 'b.png', 'c.txt', 'd.txt'].map((name) => arrivingAttachment({ name })) });
  expect(document.querySelectorAll('.animate-spin')).toHaveLength(1);
});

const pressKey = (key: string) => fireEvent.keyDown(screen.getByRole('textbox'), { key });

it.each([
  { name: 'sends', next: () => {}, called: ['steer'] },
  { name: 'keeps, if the user types more,', next: () => pressKey('a'), called: [] },
  { name: 'keeps, if the user types more with an input method,', next: () => pressKey('Process'), called: [] },
  { name: 'keeps, if the user clicks in the composer,', next: () => screen.getByRole('textbox').click(), called: [] },
])('$name a prompt whose Enter was pressed before its image was stored', async ({ next, called: expected }) => {
  const { press, called, change } = compose({ attachments: [arrivingAttachment({ name: 'a.png' })] });
  await press({ ctrlKey: true });
  next();
  expect(called).toEqual([]);
  await act(async () => change({ attachments: [{ path: 'a.png', mimeType: 'image/png', blobId: 'a' }] }));
  expect(called).toEqual(expected);
});

it('attaches only images from the clipboard, and names the other files', async () => {
  const onAttachFiles = vi.fn(async () => {});
  compose({ onAttachFiles });
  const [plan, shot] = [
    new File(['1'], 'plan.pdf', { type: 'application/pdf' }),
    new File(['2'], 'shot.png', { type: 'image/png' }),
  ];
  const clipboardData = { files: [plan, shot], getData: () => '' };
  await act(async () => void fireEvent.paste(screen.getByRole('textbox'), { clipboardData }));
  expect(toast.mock.calls).toEqual([['error', 'Only images can be pasted into the conversation (plan.pdf).']]);
  expect(onAttachFiles.mock.calls).toEqual([[[shot]]]);
});

it.each([
  [() => Promise.resolve(), 'info', 'Pasted text (40,000 chars) was added as an attachment.'],
  [() => Promise.reject(new Error('Disk full')), 'error', expect.stringMatching(/^Could not attach the pasted text/)],
])('reports what happened to a long paste (%#)', async (onAttachFiles, ...notices) => {
  compose({ onAttachFiles });
  const getData = (type: string) => (type === 'text/plain' ? 'x'.repeat(40_000) : '');
  await act(async () => void fireEvent.paste(screen.getByRole('textbox'), { clipboardData: { files: [], getData } }));
  await expect.poll(() => toast.mock.calls).toEqual([notices]);
});

it('empties the composer of a new chat immediately, and restores the prompt if creating the chat fails', async () => {
  let fail = (_error: Error) => {};
  const calls = stubBridge({
    getConfig: () => ({}),
    prewarmCommandDiscovery: () => ({ cwd: null }),
    newSession: () => new Promise((_resolve, reject) => (fail = reject)),
  });
  const { id, write } = newSessionDraft(useChatStore);
  const draft = () => useChatStore.getState().sessions[id];
  const attachments = [{ path: 'a.md', content: '' }];
  write(' first words ');
  useChatStore.getState().addAttachment(id, attachments[0]!);
  render(
    <ChatModeSessionProvider>
      <EmptyStateComposer mode="chat" onSubmit={handleNewChat} />
    </ChatModeSessionProvider>,
  );
  await act(async () => void fireEvent.click(screen.getByLabelText('Send message')));
  expect(calls).toContainEqual(['newSession', ' first words', 'chat', expect.anything()]);
  expect(draft()).toMatchObject({ draft: '', attachments: [] });
  screen.getByText('Preparing your session…');
  expect(screen.getByText('first words')).toBeTruthy();
  act(() => write('typed since'));
  expect(screen.queryByText('first words')).toBeNull();
  await act(async () => fail(new Error('Failed to create conversation')));
  expect(draft()).toMatchObject({ draft: ' first words \ntyped since', attachments });
  expect(toast).toHaveBeenCalledWith('error', expect.stringContaining('Failed to create conversation'));
});

it('offers the permission modes of the agent and reports only a change', async () => {
  const onChange = vi.fn();
  const { rerender } = render(<PermissionModeSelector value="plan" onChange={onChange} />);
  expect(screen.getByRole('button').textContent).toBe('Loading modes…');
  const permissionModes = [
    { id: 'default', name: 'Ask' },
    { id: 'plan', name: 'Plan' },
  ];
  act(() => useSessionConfigStore.getState().applyEvent({ type: 'globalCapabilities', permissionModes }));
  expect(screen.getByRole('button').title).toBe('Mode: Plan');
  for (const mode of ['Plan', 'Ask']) {
    fireEvent.keyDown(screen.getByRole('button'), { key: 'Enter' });
    fireEvent.click(await screen.findByRole('menuitem', { name: mode }));
    await expect.poll(() => document.activeElement).toBe(screen.getByRole('button'));
  }
  expect(onChange.mock.calls).toEqual([['default']]);
  fireEvent.keyDown(screen.getByRole('button'), { key: 'Enter' });
  expect(await screen.findAllByRole('menuitem')).toHaveLength(2);
  rerender(<PermissionModeSelector value="gone" onChange={onChange} disabled />);
  expect([screen.queryAllByRole('menuitem').length, screen.getByRole('button').textContent]).toEqual([
    0,
    'Select mode',
  ]);
});

it('does not take the focus from a dialog that is already open until it closes', async () => {
  const screenWith = (composer?: ReactNode, open = true) => (
    <>
      <Dialog open={open}>
        <DialogContent aria-describedby={undefined}>
          <DialogTitle>Search</DialogTitle>
          <input defaultValue="typed" />
        </DialogContent>
      </Dialog>
      <main>{composer}</main>
    </>
  );
  const { rerender } = render(screenWith());
  const field = screen.getByRole<HTMLInputElement>('textbox');
  field.setSelectionRange(5, 5);
  const composer = <Composer scope="chat" value="" autoFocus />;
  await act(async () => rerender(screenWith(composer)));
  expect(document.activeElement).toBe(field);
  // The next keystroke would replace a selection.
  expect(field.selectionStart).toBe(5);
  rerender(screenWith(composer, false));
  await expect.poll(() => document.activeElement?.matches('[contenteditable]')).toBe(true);
});

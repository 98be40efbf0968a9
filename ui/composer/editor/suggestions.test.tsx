import { act, cleanup, fireEvent, render, screen } from '@testing-library/react';
import {
  $createNodeSelection,
  $getRoot,
  $getSelection,
  $nodesOfType,
  $setSelection,
  HISTORY_PUSH_TAG,
  UNDO_COMMAND,
} from 'lexical';
import { createRef } from 'react';
import { afterEach, expect, it, vi } from 'vitest';
import { create } from 'zustand';
import { fileIconKey } from './chips/icons';
import { $createInlineObjectNode, InlineObjectNode } from './chips/InlineObjectNode';
import { insertFileChipIntoEditor } from './fileMentions';
import { $insertAtCaret } from './insertAttached';
import { RichEditor, type RichEditorHandle, type RichEditorProps } from './RichEditor';

const searchFiles = vi.hoisted(() => vi.fn<(query: string, cwd?: string) => Promise<string[]>>());
vi.mock('@/ui/foundation/ipc', () => ({ ipc: { searchFiles } }));

afterEach(() => {
  cleanup();
  vi.useRealTimers();
  searchFiles.mockReset();
});

const COMMANDS = ['review', 'preview', 'skill:pdf', 'skill:Revise'].map((name) => ({ name, description: '' }));

async function write(props: Partial<RichEditorProps> = {}) {
  const useProps = create<Partial<RichEditorProps>>(() => ({ availableCommands: COMMANDS, ...props }));
  const onChange = vi.fn((value: string) => useProps.setState({ value }));
  const sent = vi.fn();
  const handle = createRef<RichEditorHandle>();
  const Host = () => <RichEditor ref={handle} title="Prompt" onChange={onChange} onKeyDown={sent} {...useProps()} />;
  await act(async () => void render(<Host />));
  const field = screen.getByRole('textbox');
  const editor = handle.current!.getEditor();
  const edit = (change: () => void) => act(async () => editor.update(change, { tag: HISTORY_PUSH_TAG }));
  field.tabIndex = 0;
  await act(async () => handle.current!.focus());
  return {
    editor,
    onChange,
    sent,
    value: () => useProps.getState().value,
    caret: () => handle.current!.selectionStart,
    set: (next: Partial<RichEditorProps>) => act(async () => useProps.setState(next)),
    type: (text: string) => edit(() => ($getSelection() ?? $getRoot().selectEnd()).insertRawText(text)),
    /** False if the editor has handled the key. */
    press: (key: string, init: KeyboardEventInit = {}) => act(async () => fireEvent.keyDown(field, { key, ...init })),
    /** Mentions a file that has just been attached. */
    mention: (path: string) =>
      act(async () => {
        const island = { objectType: 'file-island', payload: '', attachmentId: 'new' } as const;
        editor.update(() => $insertAtCaret($createInlineObjectNode(island)), { discrete: true });
        insertFileChipIntoEditor(editor, 'new', path);
      }),
    undo: () => act(async () => void editor.dispatchCommand(UNDO_COMMAND, undefined)),
    chips: () => editor.read(() => $nodesOfType(InlineObjectNode).map((chip) => chip.getPayload())),
    selectChip: () =>
      edit(() => {
        const selection = $createNodeSelection();
        selection.add($nodesOfType(InlineObjectNode).at(-1)!.getKey());
        $setSelection(selection);
      }),
  };
}

const options = () => screen.queryAllByRole('option').map((option) => option.textContent);
const highlighted = () => screen.getByRole('option', { selected: true }).textContent;

it.each([
  { typed: '/', offered: ['/review', '/preview', '/skill:pdf', '/skill:Revise'] },
  { typed: '/REV', offered: ['/review', '/preview', '/skill:Revise'] },
  { typed: 'skill:', offered: ['/skill:pdf', '/skill:Revise'] },
  { typed: '/skill:vi', offered: ['/skill:Revise'] },
  { typed: '/Review', offered: ['/review', '/preview'] },
  { typed: '/rev ', offered: [] },
  { typed: 'a /review', offered: [] },
  { typed: '\n/review', offered: [] },
  { typed: '/review/a', offered: [] },
])('$typed stays text and offers $offered, each once', async ({ typed, offered }) => {
  const prompt = await write({ availableCommands: [...COMMANDS, COMMANDS[0]!] });
  await prompt.type(typed);
  expect([options(), prompt.chips(), prompt.value()]).toEqual([offered, [], typed]);
});

it.each([
  { typed: '/review', text: '/review ', chip: '/review' },
  { typed: 'skill:pdf', text: '/skill:pdf ', chip: '/skill:pdf' },
  { typed: '/review all of it', text: '/review all of it', chip: '/review' },
])('$typed becomes a chip, and the caret stays at the end', async ({ typed, text, chip }) => {
  const prompt = await write();
  await prompt.type(typed);
  expect([prompt.value(), prompt.chips(), prompt.caret(), options()]).toEqual([text, [chip], text.length, []]);
});

it('lets the user type a command whose name begins with the name of another one, and send either with one Enter', async () => {
  const names = ['code-review', 'review', 'review-pr'];
  const prompt = await write({ availableCommands: names.map((name) => ({ name, description: '' })) });
  await prompt.type('/review');
  await prompt.press('Enter');
  expect([prompt.value(), prompt.sent.mock.calls.length, options()]).toEqual(['/review', 1, []]);
  await prompt.type('-');
  expect(options()).toEqual(['/review-pr']);
  await prompt.type('pr');
  expect([prompt.value(), prompt.chips()]).toEqual(['/review-pr ', ['/review-pr']]);
  await prompt.set({ value: '' });
  await prompt.type('/review');
  await prompt.type(' it');
  expect([prompt.value(), prompt.chips()]).toEqual(['/review it', ['/review']]);
});

it('passes keys to the open list, except with Shift or during a composition', async () => {
  const prompt = await write();
  await prompt.type('/');
  await prompt.press('ArrowUp');
  expect(highlighted()).toBe('/skill:Revise');
  await prompt.press('Escape');
  await prompt.set({ placeholder: 'drawn again' });
  expect(options()).toEqual([]);
  await prompt.type('view');
  await prompt.press('ArrowDown');
  expect(await prompt.press('Tab', { shiftKey: true })).toBe(true);
  await prompt.press('Enter', { isComposing: true });
  expect([prompt.value(), highlighted()]).toEqual(['/view', '/preview']);
  await prompt.press('Enter');
  expect([prompt.value(), prompt.sent.mock.calls.length]).toEqual(['/preview ', 0]);
  expect(await prompt.press(' ')).toBe(false);
  await prompt.press('Enter');
  expect(prompt.sent).toHaveBeenCalledOnce();
});

it('passes Enter to the list of a selected chip, then to the chip, and sends nothing', async () => {
  const prompt = await write({ value: '/skill:pdf it' });
  await prompt.selectChip();
  await prompt.press('Enter', { isComposing: true });
  expect(options()).toEqual([]);
  await prompt.press('Enter');
  expect([options(), highlighted()]).toEqual([['/skill:pdf', '/skill:Revise'], '/skill:pdf']);
  await prompt.press('ArrowDown');
  await prompt.press('Enter');
  expect([prompt.value(), options(), prompt.sent.mock.calls]).toEqual(['/skill:Revise it', [], []]);

  await act(async () => screen.getByRole('button', { name: 'Edit command skill: Revise' }).click());
  expect(options()).toHaveLength(2);
  await prompt.type('on ');
  expect(options()).toEqual([]);
});

it("turns the host's text into chips without an edit, as commands are added and removed", async () => {
  const prompt = await write({ value: '/review this', availableCommands: undefined });
  await prompt.set({ availableCommands: COMMANDS });
  await prompt.undo();
  expect([prompt.chips(), prompt.caret()]).toEqual([['/review'], '/review this'.length]);
  await prompt.set({ availableCommands: COMMANDS.slice(1) });
  expect([prompt.chips(), screen.getByRole('textbox').textContent]).toEqual([[], '/review this']);
  await prompt.set({ value: '/preview that' });
  await prompt.undo();
  expect([prompt.chips(), prompt.caret()]).toEqual([['/preview'], '/preview that'.length]);
  // A chip would show a command that isn't in the host's text.
  await prompt.set({ value: 'skill:pdf it' });
  expect([prompt.chips(), prompt.onChange.mock.calls]).toEqual([[], []]);
});

it('keeps the caret in the text being typed when a returned prompt is put before it', async () => {
  const prompt = await write();
  await prompt.type('next one');
  await act(async () => prompt.editor.update(() => void $getRoot().getAllTextNodes()[0]!.select(4, 4)));
  await prompt.set({ value: '/review this\nnext one' });
  await prompt.type('!');
  expect([prompt.value(), prompt.chips()]).toEqual(['/review this\nnext! one', ['/review']]);
});

it('keeps one paragraph when a chip is the first thing after a sent prompt', async () => {
  const prompt = await write();
  await prompt.type('sent');
  await prompt.set({ value: '' });
  await prompt.mention('a.ts');
  expect(prompt.editor.read(() => $getRoot().getTextContent())).toBe('a.ts ');
});

it('filters the known files immediately, searches after a pause, and uses the latest reply', async () => {
  vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout'] });
  const answers: ((paths: string[]) => void)[] = [];
  searchFiles.mockImplementation(() => new Promise((resolve) => answers.push(resolve)));
  const pause = () => act(() => vi.advanceTimersByTimeAsync(150));
  const onFileSearchChange = vi.fn();
  const prompt = await write({ fileSearchCwd: '/project', onFileSearchChange });
  await prompt.type('me@');
  expect(searchFiles).not.toHaveBeenCalled();
  await prompt.type(' @');
  await act(async () => answers[0]!(['a.ts', 'docs/Notes.MD']));
  await prompt.type('n');
  expect(options()).toEqual(['docs/Notes.MD']);
  await pause();
  await prompt.type('o');
  await prompt.type('t');
  await pause();
  expect(searchFiles.mock.calls).toEqual(['', 'n', 'not'].map((query) => [query, '/project']));
  await act(async () => answers[2]!(['@knot/a.ts', 'docs/Notes.MD']));
  await act(async () => answers[1]!(['n']));
  await prompt.press('Tab');
  expect([prompt.value(), onFileSearchChange.mock.calls]).toEqual(['me@ @knot/a.ts ', [['me@ @knot/a.ts ']]]);

  // The "@" in the chip's own path isn't a mention.
  await act(async () => prompt.editor.update(() => void $nodesOfType(InlineObjectNode)[0]!.selectNext(0, 0)));
  expect(options()).toEqual([]);
  await prompt.undo();
  expect(prompt.value()).toBe('me@ @not');
});

it('lets the user mention a file right after a Chinese or Japanese word', async () => {
  searchFiles.mockResolvedValue(['a.ts']);
  const prompt = await write({ fileSearchCwd: '/project' });
  await prompt.type('见@');
  await prompt.press('Enter');
  await prompt.type('と＠');
  await prompt.press('Enter');
  expect(prompt.value()).toBe('见 a.ts と a.ts ');
});

it.each([
  { found: ['src/cart.ts'], text: 'see src/cart.ts ', sent: 0 },
  { found: [], text: 'see @cart', sent: 1 },
])('waits for the search when Enter follows a mention immediately: $found', async ({ found, text, sent }) => {
  vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout'] });
  searchFiles.mockImplementation(async (query) => (query === '' ? ['new.ts'] : found));
  const prompt = await write({ fileSearchCwd: '/project' });
  await prompt.type('see @');
  await prompt.type('cart');
  await prompt.press('Enter');
  expect([prompt.value(), prompt.sent.mock.calls.length]).toEqual(['see @cart', 0]);
  await act(() => vi.advanceTimersByTimeAsync(150));
  expect([prompt.value(), prompt.sent.mock.calls.length]).toEqual([text, sent]);
});

it('separates a file from the word before it, and opens it without sending', async () => {
  const onFileChipClick = vi.fn();
  const prompt = await write({ value: 'read', onFileChipClick });
  await prompt.mention('docs/Notes.MD');
  expect(prompt.value()).toBe('read docs/Notes.MD ');
  expect(screen.getByRole('button', { name: 'Open file Notes.MD' }).title).toBe('docs/Notes.MD');
  await prompt.selectChip();
  await prompt.press('Enter');
  expect([onFileChipClick.mock.calls, prompt.sent.mock.calls]).toEqual([[['docs/Notes.MD']], []]);
});

it('chooses a file’s icon by its last extension only', () => {
  const paths = ['docs/Notes.MD', 'a.tar.gz', 'C:\\v1.ts\\Makefile', '.sh', 'a.constructor'];
  expect(paths.map(fileIconKey)).toEqual(['file-text', 'file-archive', 'file', 'file', 'file']);
});

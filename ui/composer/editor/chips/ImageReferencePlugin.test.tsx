import { act, cleanup, fireEvent, render, screen } from '@testing-library/react';
import {
  $getRoot,
  $getSelection,
  $isRangeSelection,
  $nodesOfType,
  CONTROLLED_TEXT_INSERTION_COMMAND,
  HISTORY_PUSH_TAG,
  UNDO_COMMAND,
} from 'lexical';
import { createRef } from 'react';
import { afterEach, expect, it, vi } from 'vitest';
import { create } from 'zustand';
import type { FileAttachment } from '@/shared/types/attachment';
import { attachmentKey } from '@/shared/utils/attachments';
import { imageReferenceTag as tag } from '@/shared/utils/imageReferences';
import { Composer } from '../../Composer';
import type { RichEditorHandle } from '../RichEditor';
import { InlineObjectNode } from './InlineObjectNode';

afterEach(cleanup);

const image = (path: string): FileAttachment => ({ path, mimeType: 'image/png', blobId: path });
const [a, b, c] = [image('a.png'), image('b.png'), image('c.png')];
const NOTES: FileAttachment = { path: 'notes.txt', content: '' };

async function compose(value: string, attachments: readonly FileAttachment[] = [], reading?: Promise<void>) {
  const useDraft = create(() => ({ value, attachments, draftKey: '' }));
  const onChange = vi.fn((text: string) => useDraft.setState({ value: text }));
  const handle = createRef<RichEditorHandle>();
  async function onAttachFile(_file: File, path: string) {
    await reading;
    const attachment = path.endsWith('.png') ? image(path) : { path, content: '' };
    useDraft.setState((draft) => ({ attachments: [...draft.attachments, attachment] }));
    return path;
  }
  const Host = () => <Composer scope="chat" editorRef={handle} {...useDraft()} {...{ onChange, onAttachFile }} />;
  await act(async () => void render(<Host />));
  const editor = handle.current!.getEditor();
  const edit = (change: () => void) => act(async () => editor.update(change, { tag: HISTORY_PUSH_TAG }));
  return {
    onChange,
    edit,
    /** The browser may report the selection only together with the text that replaces it. */
    typeOver: (start: number, end: number, text: string) =>
      edit(() => {
        $getRoot().getAllTextNodes()[0]!.select(start, end);
        editor.dispatchCommand(CONTROLLED_TEXT_INSERTION_COMMAND, text);
      }),
    value: () => useDraft.getState().value,
    caret: () => handle.current!.selectionStart,
    set: (draft: Partial<ReturnType<typeof useDraft.getState>>) => act(async () => useDraft.setState(draft)),
    undo: () => act(async () => void editor.dispatchCommand(UNDO_COMMAND, undefined)),
    type: (text: string) => edit(() => $getRoot().selectEnd().insertText(text)),
    insert: (text: string) => edit(() => void $getSelection()?.insertRawText(text)),
    /** The attachment that each chip belongs to. */
    chips: () =>
      editor.read(() =>
        $nodesOfType(InlineObjectNode)
          .sort((x, y) => x.getIndexWithinParent() - y.getIndexWithinParent())
          .map((chip) => chip.getAttachmentId()),
      ),
    placeCaret: (offset: number) =>
      act(async () => {
        screen.getByRole('textbox').tabIndex = 0;
        handle.current!.focus();
        handle.current!.setSelectionRange(offset);
      }),
    drop: (...names: string[]) =>
      act(async () => {
        const files = names.map((name) => new File(['1'], name));
        fireEvent.drop(screen.getByRole('textbox'), { dataTransfer: { files, types: ['Files'] } });
      }),
  };
}

it('refers to new images at the caret, and renumbers the references when an image is removed', async () => {
  const draft = await compose('beforeafter');
  await draft.placeCaret(6);
  await draft.drop('a.png', 'b.png');
  expect(draft.value()).toBe(`before ${tag(1)} ${tag(2)} after`);
  expect(draft.value().slice(draft.caret())).toBe('after');
  await draft.set({ attachments: [b] });
  expect([draft.value(), draft.chips()]).toEqual([`before ${tag(1)} after`, ['b.png']]);
  await draft.set({ attachments: [] });
  expect([draft.value(), draft.value().slice(draft.caret())]).toEqual(['before after', 'after']);
});

it('refers to images where the user has attached them, whatever is written before they arrive', async () => {
  let finishReading = () => {};
  const draft = await compose('Compare ', [], new Promise((resolve) => (finishReading = resolve)));
  await draft.placeCaret(8);
  await draft.drop('a.png', 'b.png');
  await draft.type('with this');
  await draft.edit(() => void $getRoot().getAllTextNodes()[0]!.select(17, 13));
  await draft.drop('c.png', 'notes.txt');
  await draft.insert('that one');
  await draft.placeCaret(0);
  await draft.insert('Please ');
  const { value } = draft;
  const written = value();
  await draft.set({ value: 'Another', draftKey: 'another' });
  await draft.type(' draft');
  await draft.set({ value: written, draftKey: '' });
  await draft.placeCaret(10);
  await act(async () => finishReading());
  expect(value()).toBe(`Please Compare ${tag(1)} ${tag(2)} with ${tag(3)} that one`);
  expect(draft.caret()).toBe(10);
});

it.each([
  ['Look ', 5, 4, 4, 'n', `Lookno ${tag(1)} `],
  ['See this', 8, 4, 8, 'n', `See ${tag(1)} no`],
  ['See thsi', 8, 6, 8, 'n', `See thno ${tag(1)} `],
  ['See thsi', 8, 6, 8, '\n', `See th ${tag(1)} \no`],
  ['/review it', 0, 8, 10, 'n', `/review ${tag(1)} no`],
])(
  'keeps words whole if an image arrives meanwhile: "%s", %i, %i–%i',
  async (text, place, start, end, typed, result) => {
    let finishReading = () => {};
    const draft = await compose(text, [], new Promise((resolve) => (finishReading = resolve)));
    await draft.placeCaret(place);
    await draft.drop('a.png');
    await draft.typeOver(start, end, typed);
    await act(async () => finishReading());
    await draft.insert('o');
    expect(draft.value()).toBe(result);
  },
);

it.each([
  ['see the thing', 8, 4, `see ${tag(1)} thing`],
  ['see a apple', 5, 4, `see ${tag(1)} apple`],
])('keeps the next word whole if it begins like the deleted one: "%s"', async (text, place, start, result) => {
  let finishReading = () => {};
  const draft = await compose(text, [], new Promise((resolve) => (finishReading = resolve)));
  await draft.placeCaret(place);
  await draft.drop('a.png');
  for (let end = text.indexOf(' ', start) + 1; end > start; end--)
    await draft.edit(() =>
      $getRoot()
        .getAllTextNodes()[0]!
        .select(end - 1, end)
        .removeText(),
    );
  await act(async () => finishReading());
  expect(draft.value()).toBe(result);
});

it('refers to an image at the end of the text if the focus is elsewhere, even after a file island', async () => {
  const draft = await compose('look');
  await draft.drop('notes.txt', 'a.png');
  expect([draft.value(), draft.chips()]).toEqual([`look ${tag(1)} `, ['notes.txt', 'a.png']]);
  expect(document.activeElement).toBe(screen.getByRole('textbox'));
});

it('keeps the number of a typed reference, and turns a token into a chip once its image exists', async () => {
  const draft = await compose('', [a]);
  await draft.type(`${tag(3)} and image #2.`);
  expect(draft.value()).toBe(`${tag(3)} and image #2.`);
  screen.getByRole('img', { name: 'Image 3 missing' });
  await draft.drop('b.png');
  expect(draft.value()).toBe(`${tag(3)} and ${tag(2)}.`);
  await draft.set({ attachments: [b] });
  expect(draft.value()).toBe(`${tag(3)} and ${tag(2)}.`);
});

it('keeps the link between a reference and its image after cut and paste', async () => {
  const draft = await compose('words', [a, b, c]);
  await draft.placeCaret(0);
  const clipboardData = { files: [], getData: (type: string) => (type === 'text/plain' ? `${tag(2)} ` : '') };
  await act(async () => void fireEvent.paste(screen.getByRole('textbox'), { clipboardData }));
  await draft.set({ attachments: [b, c] });
  expect([draft.value(), draft.chips()]).toEqual([`${tag(1)} words`, ['b.png']]);
});

it('reads a number that is typed digit by digit as a whole', async () => {
  const draft = await compose('', [a]);
  await draft.type('Image #1');
  expect(draft.chips()).toEqual(['a.png']);
  await draft.type('2');
  expect([draft.value(), draft.chips(), draft.caret()]).toEqual(['Image #12', [], 9]);
});

it('keeps the order of the file islands when one is deleted', async () => {
  const files = [NOTES, { ...NOTES, startLine: 3 }, { ...NOTES, startLine: 3, content: 'changed' }];
  const draft = await compose('words', files);
  await draft.edit(() => $getRoot().getAllTextNodes()[0]!.getNextSibling()!.remove());
  expect(draft.chips()).toEqual(files.map(attachmentKey));
});

it("turns the host's text into chips without an edit, and links them when the images arrive", async () => {
  const draft = await compose(`${tag(1)} `.repeat(150), [a]);
  expect(draft.chips()).toHaveLength(150);
  await draft.set({ value: `${tag(1)} or ${tag(2)}`, attachments: [] });
  await draft.set({ attachments: [b, c, NOTES] });
  await draft.undo();
  expect([draft.chips(), draft.onChange.mock.calls]).toEqual([['b.png', 'c.png', 'notes.txt'], []]);
  await draft.set({ attachments: [c] });
  expect(draft.value()).toBe(`or ${tag(1)}`);
});

it('undoes the last edit after a renumbering, and restores nothing that is no longer attached', async () => {
  const draft = await compose(`${tag(1)} ${tag(2)} one`, [a, b, NOTES]);
  await draft.placeCaret(Infinity);
  await draft.type(' two');
  await draft.type(' three');
  await draft.set({ attachments: [b] });
  await draft.undo();
  expect([draft.value(), draft.chips()]).toEqual([`${tag(1)} one two`, ['b.png']]);
  await draft.undo();
  expect([draft.value(), draft.chips()]).toEqual([`${tag(1)} one`, ['b.png']]);
});

it('shows an attached file whatever happens to the text', async () => {
  const draft = await compose('words', [NOTES]);
  await draft.edit(() => {
    const selection = $getRoot().getAllTextNodes()[0]!.getParentOrThrow().select(0, 2);
    selection.removeText();
  });
  expect([draft.value(), draft.chips()]).toEqual(['', ['notes.txt']]);
  await draft.set({ value: 'returned' });
  expect(draft.chips()).toEqual(['notes.txt']);
  await draft.edit(() => {
    const selection = $getSelection();
    if ($isRangeSelection(selection)) selection.insertText('!');
  });
  expect(screen.getByRole('textbox').textContent).toBe('returned!notes.txt');
});

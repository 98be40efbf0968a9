import { act, cleanup, fireEvent, render, screen } from '@testing-library/react';
import { $getRoot, $getSelection, $isRangeSelection, $nodesOfType, HISTORY_PUSH_TAG, UNDO_COMMAND } from 'lexical';
import { createRef } from 'react';
import { afterEach, expect, it, vi } from 'vitest';
import { create } from 'zustand';
import type { FileAttachment } from '@/shared/types/attachment';
import { attachmentKey } from '@/shared/utils/attachments';
import { imageReferenceTag as tag } from '@/shared/utils/imageReferences';
import { updateSession } from '@/ui/foundation/session/sessionRecord';
import { testSession } from '@/ui/foundation/session/testing/testSession';
import type { Draft } from '@/ui/foundation/session/drafts';
import { attachFiles } from '../../attachFiles';
import { Composer } from '../../Composer';
import type { RichEditorHandle } from '../RichEditor';
import { InlineObjectNode } from './InlineObjectNode';

afterEach(cleanup);

const image = (path: string): FileAttachment => ({ path, mimeType: 'image/png', blobId: path });
const [a, b, c] = [image('a.png'), image('b.png'), image('c.png')];
const NOTES: FileAttachment = { path: 'notes.txt', content: '' };

async function compose(value: string, attachments: readonly FileAttachment[] = [], storing?: Promise<void>) {
  const { id, store } = testSession();
  const useShown = create(() => ({ draftKey: id }));
  const set = ({ draftKey = id, ...draft }: Partial<Draft> & { draftKey?: string }) =>
    act(async () => {
      updateSession(store, draftKey, (session) => ({ ...session, ...draft }));
      useShown.setState({ draftKey });
    });
  await set({ draft: value, attachments });
  const { setDraft, removeAttachment } = store.getState();
  const onChange = vi.fn((text: string) => setDraft(useShown.getState().draftKey, text));
  const handle = createRef<RichEditorHandle>();
  async function onAttachFile({ name }: File) {
    await storing;
    return /png|avif/.test(name) ? image(name) : { path: name, content: '' };
  }
  function Host() {
    const { draftKey } = useShown();
    const shown = store(({ sessions }) => sessions[draftKey]!);
    return (
      <Composer
        scope="chat"
        editorRef={handle}
        draftKey={draftKey}
        value={shown.draft}
        attachments={shown.attachments}
        onChange={onChange}
        onAttachFiles={(files) => attachFiles(store, draftKey, files, onAttachFile)}
        onRemoveAttachment={(key) => removeAttachment(draftKey, key)}
      />
    );
  }
  await act(async () => void render(<Host />));
  const editor = handle.current!.getEditor();
  const edit = (change: () => void) => act(async () => editor.update(change, { tag: HISTORY_PUSH_TAG }));
  return {
    onChange,
    edit,
    value: () => store.getState().sessions[id]!.draft,
    caret: () => handle.current!.selectionStart,
    set,
    undo: () => act(async () => void editor.dispatchCommand(UNDO_COMMAND, undefined)),
    type: (text: string) => edit(() => $getRoot().selectEnd().insertText(text)),
    /** Like a single keystroke, this continues the current undo step. */
    pressKey: (key: string) => act(async () => editor.update(() => void $getSelection()?.insertText(key))),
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
    paste: (text: string, ...files: File[]) =>
      act(async () => {
        const getData = (type: string) => (type === 'text/plain' ? text : '');
        fireEvent.paste(screen.getByRole('textbox'), { clipboardData: { files, getData } });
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

it.each([
  ['before words', 'Look at it', 4, 4, `Look ${tag(1)} !at it`],
  ['before the selected text, which stays selected', 'See this now', 4, 8, `See ${tag(1)} ! now`],
  ['after a command', '/review it', 0, 0, `!/review ${tag(1)} it`],
])('refers to a new image %s', async (_, text, start, end, result) => {
  const draft = await compose(text);
  await draft.placeCaret(start);
  await draft.edit(() => void $getRoot().getAllTextNodes()[0]!.select(start, end));
  await draft.drop('a.png');
  await draft.insert('!');
  expect(draft.value()).toBe(result);
});

it('refers to an image before it is stored, and then leaves the text and the undo history as they are', async () => {
  let finish = () => {};
  const draft = await compose('Compare ', [], new Promise((resolve) => (finish = resolve)));
  await draft.placeCaret(8);
  await draft.drop('a.png', 'notes.txt');
  await draft.insert('with this');
  const written = `Compare ${tag(1)} with this`;
  await draft.set({ draft: 'Another', draftKey: 'another' });
  await draft.type(' draft');
  await draft.set({});
  await draft.type(' one');
  await draft.placeCaret(3);
  await act(async () => finish());
  expect([draft.value(), draft.caret(), draft.chips()]).toEqual([`${written} one`, 3, ['a.png', 'notes.txt']]);
  await draft.undo();
  expect([draft.value(), draft.chips()]).toEqual([written, ['a.png', 'notes.txt']]);
});

it('undoes only an image, not what was typed before or after it', async () => {
  const draft = await compose('');
  await draft.type('See this');
  await draft.placeCaret(8);
  await draft.paste('', new File(['1'], 'a.png'));
  await draft.pressKey('!');
  expect(draft.value()).toBe(`See this ${tag(1)} !`);
  await draft.undo();
  expect(draft.value()).toBe(`See this ${tag(1)} `);
  await draft.undo();
  expect(draft.value()).toBe('See this');
});

it('refers to a file once its content has shown that it is an image', async () => {
  const draft = await compose('See');
  await draft.drop('photo.avif');
  expect([draft.value(), draft.chips()]).toEqual([`See ${tag(1)} `, ['photo.avif']]);
});

it('removes an image that could not be stored, even if the user was in another draft', async () => {
  let fail = (_reason: Error) => {};
  const draft = await compose('Compare', [a], new Promise((_resolve, reject) => (fail = reject)));
  await draft.drop('c.png');
  await draft.set({ draft: 'Another', draftKey: 'another' });
  await act(async () => fail(new Error('Disk full')));
  await draft.set({});
  expect([draft.value().trim(), draft.chips()]).toEqual(['Compare', []]);
});

it('refers to an image at the end of the text if the focus is elsewhere, and continues there', async () => {
  const draft = await compose('look');
  await draft.placeCaret(2);
  await act(async () => screen.getByRole('textbox').blur());
  await draft.drop('notes.txt', 'a.png');
  await draft.pressKey('!');
  expect([draft.value(), draft.chips()]).toEqual([`look ${tag(1)} !`, ['notes.txt', 'a.png']]);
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
  await draft.paste(`${tag(2)} `);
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
  await draft.set({ draft: `${tag(1)} or ${tag(2)}`, attachments: [] });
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
  await draft.set({ draft: 'returned' });
  expect(draft.chips()).toEqual(['notes.txt']);
  await draft.edit(() => {
    const selection = $getSelection();
    if ($isRangeSelection(selection)) selection.insertText('!');
  });
  expect(screen.getByRole('textbox').textContent).toBe('returned!notes.txt');
});

import { act, cleanup, render, screen } from '@testing-library/react';
import {
  $getRoot,
  $getSelection,
  $isRangeSelection,
  INSERT_LINE_BREAK_COMMAND,
  INSERT_PARAGRAPH_COMMAND,
  KEY_ENTER_COMMAND,
  PASTE_COMMAND,
  UNDO_COMMAND,
} from 'lexical';
import { createRef, useState } from 'react';
import { afterEach, expect, it, vi } from 'vitest';
import { updateWithoutUndoStep, withTyped } from './hostText';
import { MAX_INLINE_PASTE_CHARS } from './plainText';
import { resolvePointAtOffset } from './promptText';
import { RichEditor, type RichEditorHandle, type RichEditorProps } from './RichEditor';

afterEach(cleanup);
afterEach(() => vi.unstubAllGlobals());

/** An editor whose host stores the reported text, as every composer does. */
function edit(props: Partial<RichEditorProps> = {}) {
  const ref = createRef<RichEditorHandle>();
  const reported: string[] = [];
  let setValue = (_text: string) => {};
  const Host = () => {
    const [value, set] = useState(props.value ?? '');
    setValue = set;
    const onChange = (text: string) => {
      reported.push(text);
      set(text);
    };
    return <RichEditor ref={ref} title="Prompt" {...props} value={value} onChange={onChange} />;
  };
  render(<Host />);
  const handle = ref.current!;
  const editor = handle.getEditor();
  const type = (text: string) =>
    act(() =>
      editor.update(
        () => {
          if (!$isRangeSelection($getSelection())) $getRoot().selectEnd();
          $getSelection()!.insertText(text);
        },
        { discrete: true },
      ),
    );
  return {
    editor,
    handle,
    reported,
    type,
    setValue: (text: string) => act(() => setValue(text)),
    command: (...command: Parameters<typeof editor.dispatchCommand>) =>
      act(async () => void editor.dispatchCommand(...command)),
    shown: () => screen.getByRole('textbox').textContent,
  };
}

it('reports typed text but not the host’s own, and keeps the caret when the host passes the same text back', async () => {
  const { type, setValue, reported, command, shown, handle } = edit({ value: 'stored' });
  expect([shown(), reported]).toEqual(['stored', []]);
  type('!');
  handle.setSelectionRange(2);
  type('-');
  expect([reported, handle.selectionStart]).toEqual([['stored!', 'st-ored!'], 3]);

  setValue('other');
  await command(UNDO_COMMAND, undefined);
  expect([shown(), reported.length]).toEqual(['other', 2]);
  type(' text');
  await command(UNDO_COMMAND, undefined);
  expect(shown()).toBe('other');
});

it('keeps a selection that the browser has not reported yet when a plugin changes the text', () => {
  const { editor, handle, type } = edit();
  act(() => handle.focus());
  type('all of it');
  const text = screen.getByText('all of it').firstChild!;
  window.addEventListener('selectionchange', (event) => event.stopPropagation(), { capture: true, once: true });
  window.getSelection()!.setBaseAndExtent(text, 0, text, 3);
  // React may render during a `message` event. During such an event, the editor doesn't read the browser's selection.
  vi.stubGlobal('event', new Event('message'));
  act(() => updateWithoutUndoStep(editor, () => $getRoot().getAllTextNodes()[0]!.markDirty()));
  expect(editor.read(() => $getSelection()?.getTextContent())).toBe('all');
});

it('keeps the caret when another text field takes over the text', () => {
  const ref = createRef<RichEditorHandle>();
  const show = (key: string) => <RichEditor key={key} ref={ref} title="Prompt" value="one three" autoFocus />;
  const { rerender } = render(show('new'));
  act(() => ref.current!.setSelectionRange(4));
  rerender(show('session'));
  expect(ref.current!.selectionStart).toBe(4);
});

it('leaves Enter to the host, and inserts a line break with Shift', async () => {
  const onKeyDown = vi.fn();
  const { type, command, reported } = edit({ onKeyDown });
  type('ab');
  await command(KEY_ENTER_COMMAND, new KeyboardEvent('keydown', { key: 'Enter' }));
  expect([onKeyDown.mock.calls.length, reported]).toEqual([1, ['ab']]);
  await command(INSERT_LINE_BREAK_COMMAND, false);
  expect(reported.at(-1)).toBe('ab\n');
  type('c');
  await command(INSERT_PARAGRAPH_COMMAND, undefined);
  type('d');
  expect(reported.at(-1)).toBe('ab\nc\nd');
  await command(KEY_ENTER_COMMAND, new KeyboardEvent('keydown', { key: 'Enter', isComposing: true }));
  expect(onKeyDown).toHaveBeenCalledTimes(1);
});

it.each([
  { name: 'keeps line breaks and tabs', text: 'a\n\tb', html: '<h1>a</h1>b', draft: 'a\n\tb' },
  { name: 'keeps line breaks within paragraphs of a document', text: 'a\vb\r\nc', draft: 'a\nb\nc' },
  { name: 'ignores markup without text', html: '<img>', draft: '' },
  {
    name: 'inserts text of the maximum length',
    text: 'x'.repeat(MAX_INLINE_PASTE_CHARS),
    draft: 'x'.repeat(MAX_INLINE_PASTE_CHARS),
  },
  {
    name: 'leaves longer text to the host, without its formatting',
    text: 'x'.repeat(MAX_INLINE_PASTE_CHARS + 1),
    html: '<p>',
    draft: '',
    oversized: true,
  },
  { name: 'leaves files and their names to the host', text: 'photo.png', files: ['photo.png'], draft: '' },
  {
    name: 'inserts copied cells as text, although they come with a picture',
    text: '1\t2',
    html: '<table>',
    files: ['cells.png'],
    draft: '1\t2',
  },
])('paste: $name', async ({ text = '', html = '', files = [], draft, oversized }) => {
  const onOversizedPaste = vi.fn();
  const { editor, command, handle } = edit({ onOversizedPaste });
  editor.update(() => void $getRoot().selectEnd(), { discrete: true });
  const clipboardData = { files, getData: (type: string) => ({ 'text/plain': text, 'text/html': html })[type] ?? '' };
  await command(PASTE_COMMAND, Object.assign(new Event('paste'), { clipboardData }) as unknown as ClipboardEvent);
  expect(handle.getText()).toBe(draft);
  expect(onOversizedPaste.mock.calls).toEqual(oversized ? [[text]] : []);
});

it('pastes at the caret that the middle button has just moved', async () => {
  const { handle, type, command, shown } = edit();
  act(() => handle.focus());
  type('all of it');
  const text = screen.getByText('all of it').firstChild!;
  window.addEventListener('selectionchange', (event) => event.stopPropagation(), { capture: true, once: true });
  window.getSelection()!.collapse(text, 3);
  const event = Object.assign(new Event('paste'), { clipboardData: { files: [], getData: () => '!' } });
  vi.stubGlobal('event', event);
  await command(PASTE_COMMAND, event as unknown as ClipboardEvent);
  expect(shown()).toBe('all! of it');
});

it('never interrupts the composition of characters', async () => {
  const { editor, type, setValue, shown, reported } = edit();
  type('に');
  const composing = vi.spyOn(editor, 'isComposing').mockReturnValue(true);
  setValue('came back\nに');
  type('ほん');
  expect([shown(), reported.length]).toEqual(['にほん', 1]);
  composing.mockReturnValue(false);
  editor.getRootElement()!.dispatchEvent(new Event('compositionend'));
  await expect.poll(() => reported.at(-1)).toBe('came back\nにほん');
  expect(shown()).toBe('came backにほん');
});

it.each([
  { value: 'new', before: 'a', now: 'a', text: 'new' },
  { value: '', before: 'sent', now: 'sent and more', text: ' and more' },
  { value: 'back\nab', before: 'ab', now: 'abc', text: 'back\nabc' },
  { value: 'back', before: '', now: 'abc', text: 'back\nabc' },
])('combines the new text "$value" with typing that changed "$before" to "$now"', ({ value, before, now, text }) => {
  expect(withTyped(value, before, now)).toBe(text);
});

it('finds the text next to a position', () => {
  const { editor } = edit({ value: 'ab\n\ncd' });
  const places = editor.getEditorState().read(() => {
    const texts = $getRoot().getAllTextNodes();
    return [0, 2, 3, 4, 5, 99].map((offset) => {
      const point = resolvePointAtOffset($getRoot(), offset)!;
      return `${texts.find((node) => node.getKey() === point.key)?.getTextContent()} ${point.offset}`;
    });
  });
  expect(places).toEqual(['ab 0', 'ab 2', 'cd 0', 'cd 0', 'cd 1', 'cd 2']);
});

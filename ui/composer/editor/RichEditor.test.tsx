import { act, cleanup, render, screen } from '@testing-library/react';
import { $getRoot, $getSelection, $isRangeSelection, INSERT_LINE_BREAK_COMMAND, KEY_ENTER_COMMAND, PASTE_COMMAND, UNDO_COMMAND } from 'lexical';
import { createRef, useState } from 'react';
import { afterEach, beforeEach, describe, expect, it, vi } from 'vitest';
import { withTyped } from './hostText';
import { MAX_INLINE_PASTE_CHARS } from './plainText';
import { RichEditor, type RichEditorHandle, type RichEditorProps } from './RichEditor';

afterEach(cleanup);

/** An editor whose host keeps what it reports, like every composer's. */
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
  return {
    editor,
    handle,
    reported,
    setValue: (text: string) => act(() => setValue(text)),
    type: (text: string) =>
      act(() =>
        editor.update(
          () => {
            if (!$isRangeSelection($getSelection())) $getRoot().selectEnd();
            const selection = $getSelection();
            if ($isRangeSelection(selection)) selection.insertText(text);
          },
          { discrete: true },
        ),
      ),
    command: (...command: Parameters<typeof editor.dispatchCommand>) => act(async () => void editor.dispatchCommand(...command)),
    shown: () => screen.getByRole('textbox').textContent,
  };
}

it('reports what is typed, never what the host has set', async () => {
  const { type, setValue, reported, command, shown, handle, editor } = edit({ value: 'stored' });
  expect([shown(), reported]).toEqual(['stored', []]);
  type('!');
  handle.setSelectionRange(2);
  type('-');
  expect([reported, handle.selectionStart]).toEqual([['stored!', 'st-ored!'], 3]);
  setValue('');
  expect([shown(), reported.length]).toEqual(['', 2]);
  await command(UNDO_COMMAND, undefined);
  expect(editor.getEditorState().read(() => $getRoot().getTextContent())).toBe('');
});

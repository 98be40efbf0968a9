// Keyboard handling for an open list of suggestions. The list receives keys before the chips and the editor do.
import {
  KEY_ARROW_DOWN_COMMAND,
  KEY_ARROW_UP_COMMAND,
  KEY_ENTER_COMMAND,
  KEY_ESCAPE_COMMAND,
  KEY_TAB_COMMAND,
  mergeRegister,
  type LexicalEditor,
} from 'lexical';
import { useEffectEvent, useLayoutEffect, useState, type ReactNode } from 'react';
import { DROPDOWN_PRIORITY } from '../plainText';

export interface InlineObjectItem<T> {
  /** Unique in its list. */
  id: string;
  label: string;
  description?: string;
  icon?: ReactNode;
  /** The value that the item represents. */
  object: T;
}

export interface DropdownKeys<T> {
  items: readonly InlineObjectItem<T>[];
  /** Shift+Enter inserts a line break instead of choosing an item. */
  allowShiftEnter?: boolean;
  onSelect(item: InlineObjectItem<T>): void;
  onEscape(): void;
}

export function useInlineObjectDropdown<T>(
  editor: LexicalEditor,
  { items, allowShiftEnter, onSelect, onEscape }: DropdownKeys<T>,
  initialHighlightedIndex: number,
) {
  const count = items.length;
  const [highlight, setHighlight] = useState({ count, index: initialHighlightedIndex, byPointer: false });
  if (highlight.count !== count) setHighlight({ count, index: 0, byPointer: false });

  const move = useEffectEvent((event: KeyboardEvent, step: number) => {
    event.preventDefault();
    if (count > 0) setHighlight(({ index }) => ({ count, index: (index + step + count) % count, byPointer: false }));
    return true;
  });
  const choose = useEffectEvent((event: KeyboardEvent | null) => {
    const item = items[highlight.index];
    if (!item || (event?.shiftKey && (allowShiftEnter || event.key === 'Tab'))) return false;
    event?.preventDefault();
    event?.stopPropagation();
    onSelect(item);
    return true;
  });
  const escape = useEffectEvent((event: KeyboardEvent) => {
    event.preventDefault();
    onEscape();
    return true;
  });
  useLayoutEffect(
    () =>
      mergeRegister(
        editor.registerCommand(KEY_ARROW_DOWN_COMMAND, (event) => move(event, 1), DROPDOWN_PRIORITY),
        editor.registerCommand(KEY_ARROW_UP_COMMAND, (event) => move(event, -1), DROPDOWN_PRIORITY),
        editor.registerCommand(KEY_ENTER_COMMAND, (event) => choose(event), DROPDOWN_PRIORITY),
        editor.registerCommand(KEY_TAB_COMMAND, (event) => choose(event), DROPDOWN_PRIORITY),
        editor.registerCommand(KEY_ESCAPE_COMMAND, (event) => escape(event), DROPDOWN_PRIORITY),
      ),
    [editor],
  );

  const pointAt = (index: number) => {
    if (index !== highlight.index) setHighlight({ count, index, byPointer: true });
  };
  return { highlight, pointAt };
}

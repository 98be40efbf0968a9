// Inserts the chip of an attached file where the user is writing.
import { $createTextNode, $getRoot, $getSelection, $isRangeSelection, $isTextNode, type LexicalNode } from 'lexical';
import { COMMAND_TOKEN_REGEX } from './commands/commandTokens';
import {
  $getParagraph,
  $getSpacedTextAfter,
  getNodeOffsetInRoot,
  getSelectionAnchorOffsetInRoot,
  needsSeparatingSpace,
  selectAfterNode,
} from './promptText';

/** Returns the position of the caret, or where the selected text begins. */
function $getSelectionStart(): number | undefined {
  const selection = $getSelection();
  if (!$isRangeSelection(selection)) return undefined;
  const anchor = getSelectionAnchorOffsetInRoot(selection);
  return selection.isBackward() ? anchor - selection.getTextContent().length : anchor;
}

const $isCaretAt = (offset: number): boolean =>
  $getSelection()?.isCollapsed() === true && $getSelectionStart() === offset;

/**
 * Returns the node whose text begins at this position. File islands have no text, so they stay before it. If the position
 * is in the middle of a text node, this splits the node.
 */
function $getNodeAt(offset: number): LexicalNode | undefined {
  let left = offset;
  for (const node of $getParagraph().getChildren()) {
    const size = node.getTextContentSize();
    if (left <= 0 && size > 0) return node;
    if ($isTextNode(node) && left < size) return node.splitText(left)[1];
    left -= size;
  }
  return undefined;
}

/** Inserts the chip before the caret or the selected text. Without a caret, inserts it at the end of the text. */
export function $insertAtCaret(chip: LexicalNode): void {
  const text = $getRoot().getTextContent();
  // The agent recognises a command only at the start of the prompt.
  const offset = Math.max($getSelectionStart() ?? text.length, COMMAND_TOKEN_REGEX.exec(text)?.[0].length ?? 0);
  const isAtCaret = $isCaretAt(offset);
  const next = $getNodeAt(offset);
  if (next) next.insertBefore(chip);
  else $getParagraph().append(chip);
  if (isAtCaret) selectAfterNode(chip);
}

/** Separates the chip from adjacent words. If the caret is right after the chip, it moves after the space. */
export function $addSpacesAround(chip: LexicalNode): void {
  const start = getNodeOffsetInRoot(chip);
  const rest = $getSpacedTextAfter(chip);
  // The space must already be there. Without it, a caret after the next file's island would have the same position.
  if ($isCaretAt(start + chip.getTextContentSize())) rest.select(1, 1);
  if (needsSeparatingSpace($getRoot().getTextContent().slice(0, start))) chip.insertBefore($createTextNode(' '));
}

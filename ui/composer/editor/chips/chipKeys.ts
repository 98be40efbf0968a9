// Keyboard handling for chips: Enter and Space activate a selected chip, Backspace and Delete remove a whole command.
import {
  $getNearestNodeFromDOMNode,
  $getSelection,
  $isNodeSelection,
  $isRangeSelection,
  $isTextNode,
  DELETE_CHARACTER_COMMAND,
  KEY_DOWN_COMMAND,
  KEY_ENTER_COMMAND,
  KEY_SPACE_COMMAND,
  mergeRegister,
  type LexicalEditor,
  type LexicalNode,
  type PointType,
} from 'lexical';
import { CHIP_PRIORITY } from '../plainText';
import {
  $isCommandChip,
  $isInlineObjectNode,
  OPEN_INLINE_OBJECT_REPLACEMENT_COMMAND,
  type InlineObjectNode,
} from './InlineObjectNode';
import { registerLineStart } from './lineStart';

function $getSelectedInlineObjectNode(): InlineObjectNode | null {
  const selection = $getSelection();
  const [node, ...others] = $isNodeSelection(selection) ? selection.getNodes() : [];
  return $isInlineObjectNode(node) && others.length === 0 ? node : null;
}

const $hasChipFocus = ({ target }: KeyboardEvent): boolean =>
  target instanceof Node && $isInlineObjectNode($getNearestNodeFromDOMNode(target));

function handleInlineObjectActivation(editor: LexicalEditor, event: KeyboardEvent | null): boolean {
  // The key is meant for the focused element inside the chip, such as a button.
  if (event && $hasChipFocus(event)) return true;
  const chip = $getSelectedInlineObjectNode();
  if (!chip) return false;
  event?.preventDefault();
  event?.stopPropagation();
  return editor.dispatchCommand(OPEN_INLINE_OBJECT_REPLACEMENT_COMMAND, {
    nodeKey: chip.getKey(),
    objectType: chip.getObjectType(),
    payload: chip.getPayload(),
  });
}

/** Keys that start a character of several keystrokes. */
export const COMPOSING_KEYS = ['Dead', 'Process'];

/**
 * While a chip is selected there is no caret, and typed text would be lost. So this first moves the caret after the
 * chip.
 */
function $typeAfterSelectedChip({ key, ctrlKey, altKey, metaKey, shiftKey }: KeyboardEvent): boolean {
  // Ctrl+Alt is the same as AltGr.
  const isShortcut = metaKey || (ctrlKey && !altKey);
  const writes = COMPOSING_KEYS.includes(key) || /^\S$/u.test(key) || (key === 'Enter' && shiftKey);
  if (writes && !isShortcut) $getSelectedInlineObjectNode()?.selectNext(0, 0);
  return false;
}

function $nodeBeside(caret: PointType, isBackward: boolean): LexicalNode | null {
  if (caret.type === 'element') return caret.getNode().getChildAtIndex(caret.offset - (isBackward ? 1 : 0));
  const text = caret.getNode();
  if (isBackward) return caret.offset === 0 ? text.getPreviousSibling() : null;
  return caret.offset === text.getTextContentSize() ? text.getNextSibling() : null;
}

function removeChip(chip: InlineObjectNode): void {
  const [before, after] = [chip.getPreviousSibling(), chip.getNextSibling()];
  chip.remove();
  if ($isTextNode(after)) after.selectStart();
  else if ($isTextNode(before)) before.selectEnd();
}

function $deleteCommandChip(isBackward: boolean): boolean {
  const selection = $getSelection();
  if (!$isRangeSelection(selection) || !selection.isCollapsed()) return false;
  const chip = $nodeBeside(selection.anchor, isBackward);
  if (!$isCommandChip(chip)) return false;
  removeChip(chip);
  return true;
}

/** A command that was typed in full already has a space after it, so the space that the user types next is ignored. */
function $skipSpaceAfterCommand(event: KeyboardEvent): boolean {
  const selection = $getSelection();
  if (!$isRangeSelection(selection) || !selection.isCollapsed() || selection.anchor.offset !== 1) return false;
  const text = selection.anchor.getNode();
  if (!text.getTextContent().startsWith(' ') || !$isCommandChip(text.getPreviousSibling())) return false;
  event.preventDefault();
  return true;
}

export function registerChipKeys(editor: LexicalEditor): () => void {
  const activate = (event: KeyboardEvent | null) => handleInlineObjectActivation(editor, event);
  return mergeRegister(
    editor.registerCommand(KEY_ENTER_COMMAND, activate, CHIP_PRIORITY),
    editor.registerCommand(KEY_SPACE_COMMAND, activate, CHIP_PRIORITY),
    editor.registerCommand(KEY_SPACE_COMMAND, $skipSpaceAfterCommand, CHIP_PRIORITY),
    editor.registerCommand(KEY_DOWN_COMMAND, $typeAfterSelectedChip, CHIP_PRIORITY),
    registerLineStart(editor),
    editor.registerCommand(DELETE_CHARACTER_COMMAND, $deleteCommandChip, CHIP_PRIORITY),
  );
}

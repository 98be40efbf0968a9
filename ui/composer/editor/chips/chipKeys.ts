// What keys do to chips: Enter and Space activate a selected one, Backspace and Delete take a command away whole.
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
  // The key is meant for what has the focus there, such as an island's button.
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

/** Keys that begin a character of several strokes. */
export const COMPOSING_KEYS = ['Dead', 'Process'];

/** While a chip is selected there is no caret, and what is typed would go nowhere. */
function $typeBehindSelectedChip({ key, ctrlKey, altKey, metaKey, shiftKey }: KeyboardEvent): boolean {
  // Control with Alt is AltGr.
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

/** A command that was typed in full has got its space already, and the typist's own would be a second one. */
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
    editor.registerCommand(KEY_DOWN_COMMAND, $typeBehindSelectedChip, CHIP_PRIORITY),
    registerLineStart(editor),
    editor.registerCommand(DELETE_CHARACTER_COMMAND, $deleteCommandChip, CHIP_PRIORITY),
  );
}

// Adds a caret position at the start of a line that begins with a chip. Browsers have none between a line break and
// something that can't be edited: they would put the caret, and typed text, at the end of the previous line.
import {
  $getSelection,
  $isLineBreakNode,
  $isRangeSelection,
  DEFAULT_EDITOR_DOM_CONFIG,
  KEY_DOWN_COMMAND,
  mergeRegister,
  MOVE_TO_END,
  MOVE_TO_START,
  type CreateEditorArgs,
  type LexicalEditor,
  type LexicalNode,
} from 'lexical';
import { CHIP_PRIORITY } from '../plainText';
import { $isInlineObjectNode } from './InlineObjectNode';

const $isBeforeChip = (node: LexicalNode | null): boolean =>
  $isLineBreakNode(node) && $isInlineObjectNode(node.getNextSibling());

/** Adds an image of zero width after such a line break, because the caret can be placed next to an image. */
function createLineStart(lineBreak: HTMLElement): HTMLElement {
  const image = document.createElement('img');
  image.alt = '';
  image.className = 'inline h-4.5 w-0 align-text-bottom';
  const element = document.createElement('span');
  element.append(lineBreak, image);
  return element;
}

export const LINE_START_DOM: CreateEditorArgs['dom'] = {
  $createDOM(node, editor) {
    const element = node.createDOM(editor._config, editor);
    return $isBeforeChip(node) ? createLineStart(element) : element;
  },
  $updateDOM: (node, before, element, editor) =>
    $isLineBreakNode(node)
      ? $isBeforeChip(node) === (element.nodeName === 'BR')
      : node.updateDOM(before, element, editor._config),
  // Copied text doesn't need the image.
  $exportDOM: (node, editor) =>
    $isLineBreakNode(node)
      ? { element: document.createElement('br') }
      : DEFAULT_EDITOR_DOM_CONFIG.$exportDOM(node, editor),
  $getDOMSlot(node, element, editor) {
    const slot = DEFAULT_EDITOR_DOM_CONFIG.$getDOMSlot(node, element, editor);
    // Names the actual line break, so that the editor can tell positions before it from those after it.
    const lineBreak = $isLineBreakNode(node) && element.querySelector('br');
    return lineBreak ? (slot.withElement(lineBreak) as typeof slot) : slot;
  },
};

/** The browser stops on both sides of the image, but the two positions look the same, so this skips one of them. */
function $stepOverImage(editor: LexicalEditor, { key, shiftKey }: KeyboardEvent): boolean {
  const selection = $getSelection();
  if (key !== 'ArrowLeft' || !$isRangeSelection(selection) || selection.focus.type !== 'element') return false;
  const { focus } = selection;
  const lineBreak = focus.getNode().getChildAtIndex(focus.offset - 1);
  const lineStart = $isBeforeChip(lineBreak) && editor.getElementByKey(lineBreak!.getKey());
  if (!lineStart) return false;
  if (shiftKey) window.getSelection()?.extend(lineStart, 1);
  else if (selection.isCollapsed()) window.getSelection()?.collapse(lineStart, 1);
  return false;
}

/** From the start of a prompt, the browser's End doesn't get past a chip, so this first moves the caret behind it. */
function $stepOverFirstChips(editor: LexicalEditor, { shiftKey }: KeyboardEvent): void {
  const selection = $getSelection();
  if (!$isRangeSelection(selection) || selection.focus.type !== 'element' || selection.focus.offset > 0) return;
  const paragraph = selection.focus.getNode();
  const element = editor.getElementByKey(paragraph.getKey());
  let chips = 0;
  while ($isInlineObjectNode(paragraph.getChildAtIndex(chips))) chips++;
  if (element) window.getSelection()?.[shiftKey ? 'extend' : 'collapse'](element, chips);
}

/**
 * If a prompt begins with a chip, Lexical's own Home and End lead to the start and the end of the whole prompt, from any
 * line. The browser's stay in the line.
 */
const $leaveToBrowser = (): boolean => $isRangeSelection($getSelection());

export const registerLineStart = (editor: LexicalEditor): (() => void) =>
  mergeRegister(
    editor.registerCommand(KEY_DOWN_COMMAND, (event) => $stepOverImage(editor, event), CHIP_PRIORITY),
    editor.registerCommand(MOVE_TO_START, $leaveToBrowser, CHIP_PRIORITY),
    editor.registerCommand(
      MOVE_TO_END,
      (event) => {
        $stepOverFirstChips(editor, event);
        return $leaveToBrowser();
      },
      CHIP_PRIORITY,
    ),
  );

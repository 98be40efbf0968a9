// A place for the caret at the start of a line that begins with a chip. Between a line break and something that cannot be
// edited the browser has none: it would put the caret, and what is typed, at the end of the line above.
import {
  $getSelection,
  $isLineBreakNode,
  $isRangeSelection,
  DEFAULT_EDITOR_DOM_CONFIG,
  KEY_DOWN_COMMAND,
  type CreateEditorArgs,
  type LexicalEditor,
  type LexicalNode,
} from 'lexical';
import { CHIP_PRIORITY } from '../plainText';
import { $isInlineObjectNode } from './InlineObjectNode';

const $isBeforeChip = (node: LexicalNode | null): boolean =>
  $isLineBreakNode(node) && $isInlineObjectNode(node.getNextSibling());

/** Such a line break is followed by an image without width, because the caret can stand beside an image. */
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
  // A copied text has no use for the image.
  $exportDOM: (node, editor) =>
    $isLineBreakNode(node)
      ? { element: document.createElement('br') }
      : DEFAULT_EDITOR_DOM_CONFIG.$exportDOM(node, editor),
  $getDOMSlot(node, element, editor) {
    const slot = DEFAULT_EDITOR_DOM_CONFIG.$getDOMSlot(node, element, editor);
    // Tells the places before the line break from those behind it.
    const lineBreak = $isLineBreakNode(node) && element.querySelector('br');
    return lineBreak ? (slot.withElement(lineBreak) as typeof slot) : slot;
  },
};

/** The browser stops on both sides of the image, but only one of the steps would be seen. */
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

export const registerLineStart = (editor: LexicalEditor): (() => void) =>
  editor.registerCommand(KEY_DOWN_COMMAND, (event) => $stepOverImage(editor, event), CHIP_PRIORITY);

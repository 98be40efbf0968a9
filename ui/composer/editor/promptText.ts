// The prompt as plain text, and positions in it. An object in the text counts as the text that it represents. The
// editor has a single paragraph, so that positions in the text and in the document are the same.
// Functions whose names begin with `$` must run inside an editor's read or update.
import {
  $createLineBreakNode,
  $createParagraphNode,
  $createRangeSelection,
  $createTabNode,
  $createTextNode,
  $getRoot,
  $isElementNode,
  $isRangeSelection,
  $isTextNode,
  type BaseSelection,
  type ElementNode,
  type LexicalEditor,
  type LexicalNode,
  type RangeSelection,
  type TextNode,
} from 'lexical';

/** The prompt as the host receives it. */
export const getRootTextContent = (): string => $getRoot().getTextContent();

export function $getParagraph(): ElementNode {
  const paragraph = $getRoot().getLastChild();
  return $isElementNode(paragraph) ? paragraph : $getRoot();
}

function $createNode(part: string): LexicalNode {
  if (part === '\n') return $createLineBreakNode();
  return part === '\t' ? $createTabNode() : $createTextNode(part);
}

/** Replaces the whole text. By default, the caret moves to the end. */
export function $setRootText(text: string, selectEnd = true): void {
  const paragraph = $createParagraphNode();
  paragraph.append(
    ...text
      .split(/([\n\t])/)
      .filter(Boolean)
      .map($createNode),
  );
  $getRoot().clear().append(paragraph);
  if (selectEnd) paragraph.selectEnd();
}

/** The position at which a node begins, or -1 if it isn't in the document. */
export function getNodeOffsetInRoot(node: LexicalNode): number {
  let offset = 0;
  for (let inner = node; ;) {
    for (const before of inner.getPreviousSiblings()) offset += before.getTextContentSize();
    const parent = inner.getParent();
    if (!parent) return inner.is($getRoot()) ? offset : -1;
    inner = parent;
  }
}

export function getSelectionAnchorOffsetInRoot(selection: BaseSelection | null): number {
  if (!$isRangeSelection(selection)) return 0;
  const { anchor } = selection;
  const node = anchor.getNode();
  const start = Math.max(getNodeOffsetInRoot(node), 0);
  if (!$isElementNode(node)) return start + anchor.offset;
  // The anchor is between two nodes, so its offset is a number of nodes.
  return node
    .getChildren()
    .slice(0, anchor.offset)
    .reduce((sum, child) => sum + child.getTextContentSize(), start);
}

export interface TextPoint {
  key: string;
  offset: number;
}

const pointIn = (text: TextNode, offset: number): TextPoint => ({
  key: text.getKey(),
  offset: Math.min(offset, text.getTextContentSize()),
});

const endOf = (text: TextNode): TextPoint => pointIn(text, Infinity);

function firstText(node: LexicalNode, end: 'first' | 'last'): TextNode | undefined {
  if ($isTextNode(node)) return node;
  if (!$isElementNode(node)) return undefined;
  const children = end === 'first' ? node.getChildren() : node.getChildren().reverse();
  for (const child of children) {
    const text = firstText(child, end);
    if (text) return text;
  }
  return undefined;
}

const nearestText = (nodes: readonly LexicalNode[], end: 'first' | 'last'): TextNode | undefined => {
  for (const node of nodes) {
    const text = firstText(node, end);
    if (text) return text;
  }
  return undefined;
};

/**
 * Finds the text node for a position, and the offset in it. Next to an object or a line break, uses the nearest text.
 */
export function resolvePointAtOffset(node: LexicalNode, offset: number): TextPoint | undefined {
  if ($isTextNode(node)) return pointIn(node, offset);
  if (!$isElementNode(node)) return undefined;
  let left = offset;
  for (const child of node.getChildren()) {
    const size = child.getTextContentSize();
    if (left > size) {
      left -= size;
      continue;
    }
    if ($isTextNode(child) || $isElementNode(child)) return resolvePointAtOffset(child, left);
    const before = nearestText(child.getPreviousSiblings().reverse(), 'last');
    if (left === 0 && before) return endOf(before);
    const after = nearestText(child.getNextSiblings(), 'first');
    if (after) return pointIn(after, 0);
    return before && endOf(before);
  }
  const last = node.getLastChild();
  return last ? resolvePointAtOffset(last, last.getTextContentSize()) : undefined;
}

export function createRangeSelectionAtOffsets(root: LexicalNode, start: number, end: number): RangeSelection {
  const selection = $createRangeSelection();
  const anchor = resolvePointAtOffset(root, start);
  const focus = resolvePointAtOffset(root, end);
  if (anchor) selection.anchor.set(anchor.key, anchor.offset, 'text');
  if (focus) selection.focus.set(focus.key, focus.offset, 'text');
  return selection;
}

/** Puts the caret exactly at the position, even between two line breaks. */
export function $selectOffset(offset: number): void {
  let left = offset;
  for (const node of $getParagraph().getChildren()) {
    const size = node.getTextContentSize();
    if ($isTextNode(node) && left <= size) return void node.select(left, left);
    if (left <= 0) return void node.selectPrevious();
    left -= size;
  }
  $getRoot().selectEnd();
}

export const isEditorFocused = (editor: LexicalEditor): boolean =>
  editor.getRootElement()?.contains(document.activeElement) ?? false;

export function focusEditor(editor: LexicalEditor): void {
  editor.focus();
  editor.getRootElement()?.focus({ preventScroll: true });
}

/** Focuses the editor, with the caret at the end of the text. If the editor has the focus already, the caret stays. */
export function focusAtEnd(editor: LexicalEditor): void {
  if (isEditorFocused(editor)) return;
  editor.update(() => void $getRoot().selectEnd(), { discrete: true });
  focusEditor(editor);
}

// ---- Objects in the text

export const needsSeparatingSpace = (before: string): boolean => /\S$/.test(before);

/** Returns the text after the object, which begins with a space. If there is no space, this inserts one. */
export function $getSpacedTextAfter(node: LexicalNode): TextNode {
  const next = node.getNextSibling();
  if ($isTextNode(next) && next.getTextContent().startsWith(' ')) return next;
  const space = $createTextNode(' ');
  node.insertAfter(space);
  return space;
}

export const insertSpaceAfterNodeAndSelect = (node: LexicalNode): void => void $getSpacedTextAfter(node).select(1, 1);

export function selectAfterNode(node: LexicalNode): void {
  const index = node.getIndexWithinParent() + 1;
  node.getParent()?.select(index, index);
}

export function removeNodeAndOneTrailingSpace(node: LexicalNode): void {
  const next = node.getNextSibling();
  node.remove();
  // Splitting the space off, instead of cutting it out, keeps the caret's place in the text.
  if ($isTextNode(next) && next.getTextContent().startsWith(' ')) next.splitText(1)[0]?.remove();
}

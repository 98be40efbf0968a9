// The prompt as plain text and positions in it. An object inside the text counts as the text that it stands for. The
// editor keeps one paragraph, so that a position in the text and one in the document are the same number.
// Functions that begin with `$` run inside an editor's read or update.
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

// Without the look back, every line break of a long run would be tried as its start.
const TRAILING_LINE_BREAKS = /(?<!\n)\n+$/;

/** The prompt as the host gets it. */
export const getRootTextContent = (): string => $getRoot().getTextContent().replace(TRAILING_LINE_BREAKS, '');

export function $getParagraph(): ElementNode {
  const paragraph = $getRoot().getLastChild();
  return $isElementNode(paragraph) ? paragraph : $getRoot();
}

function $createNode(part: string): LexicalNode {
  if (part === '\n') return $createLineBreakNode();
  return part === '\t' ? $createTabNode() : $createTextNode(part);
}

/** Replaces everything; the caret goes to the end. */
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

/** Where a node begins; -1 for one that is not in the document. */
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
  // Between two nodes: the place is counted in nodes.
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

/** The place inside a text that a position names; beside an object or a line break, the nearest one. */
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

/** Puts the caret exactly there, also between two line breaks. */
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

// ---- Around an object in the text

export const needsSeparatingSpace = (before: string): boolean => /\S$/.test(before);

/** The caret goes behind the space that follows the object, which is made when there is none. */
export function insertSpaceAfterNodeAndSelect(node: LexicalNode): void {
  const next = node.getNextSibling();
  if ($isTextNode(next) && next.getTextContent().startsWith(' ')) {
    next.select(1, 1);
    return;
  }
  const space = $createTextNode(' ');
  node.insertAfter(space);
  space.selectEnd();
}

export function selectAfterNode(node: LexicalNode): void {
  const index = node.getIndexWithinParent() + 1;
  node.getParent()?.select(index, index);
}

export function removeNodeAndOneTrailingSpace(node: LexicalNode): void {
  const next = node.getNextSibling();
  node.remove();
  // Split off, not cut out: that way the caret keeps its place in the text.
  if ($isTextNode(next) && next.getTextContent().startsWith(' ')) next.splitText(1)[0]?.remove();
}

/** Blanks keep the object apart from the words around it; the caret goes behind it. */
export function $setApartFromWords(node: LexicalNode): void {
  const before = $getRoot().getTextContent().slice(0, getNodeOffsetInRoot(node));
  if (needsSeparatingSpace(before)) node.insertBefore($createTextNode(' '));
  insertSpaceAfterNodeAndSelect(node);
}

// Preserves the user's selection in text whose nodes are replaced, for example while words fade in.
import { Component, type ReactNode, type RefObject } from 'react';

interface Point {
  node: Node;
  offset: number;
  /** The number of characters in the box before this point. Undefined for a point outside the box. */
  chars?: number;
}

function toPoint(box: Element, node: Node, offset: number): Point {
  if (!box.contains(node)) return { node, offset };
  const before = document.createRange();
  before.setStart(box, 0);
  before.setEnd(node, offset);
  return { node, offset, chars: before.toString().length };
}

/** Finds the point in the box's current nodes. A point at the start of a paragraph doesn't move to the end of the one before. */
function locate(box: Element, { node, offset, chars }: Point): [Node, number] {
  if (chars === undefined) return [node, offset];
  const texts = document.createTreeWalker(box, NodeFilter.SHOW_TEXT);
  let rest = chars;
  while (texts.nextNode()) {
    const { length } = texts.currentNode as Text;
    if (rest < length || (rest === length && offset > 0)) return [texts.currentNode, rest];
    rest -= length;
  }
  return [box, box.childNodes.length];
}

type Ends = [anchor: Point, focus: Point] | null;

/** A class, because no hook runs immediately before React changes the page. */
export class KeepSelection extends Component<{ box: RefObject<Element | null>; children: ReactNode }> {
  override getSnapshotBeforeUpdate(): Ends {
    const box = this.props.box.current;
    const selection = getSelection();
    // Check the range first, because reading the selection's own properties makes the browser lay out the page.
    if (!box || !selection?.rangeCount || selection.getRangeAt(0).collapsed) return null;
    const { anchorNode, anchorOffset, focusNode, focusOffset } = selection;
    if (!anchorNode || !focusNode || !(box.contains(anchorNode) || box.contains(focusNode))) return null;
    return [toPoint(box, anchorNode, anchorOffset), toPoint(box, focusNode, focusOffset)];
  }

  override componentDidUpdate(_props: unknown, _state: unknown, ends: Ends): void {
    const box = this.props.box.current;
    const selection = getSelection();
    if (!ends || !box || !selection) return;
    const [anchor, focus] = ends;
    const isAt = (point: Point, node: Node | null, offset: number) => point.node === node && point.offset === offset;
    const { anchorNode, anchorOffset, focusNode, focusOffset } = selection;
    if (isAt(anchor, anchorNode, anchorOffset) && isAt(focus, focusNode, focusOffset)) return;
    if (ends.some(({ node, chars }) => chars === undefined && !node.isConnected)) return;
    selection.setBaseAndExtent(...locate(box, anchor), ...locate(box, focus));
  }

  override render(): ReactNode {
    return this.props.children;
  }
}

// Keeps the user's selection in a text whose nodes are replaced under it, as those of fading words are.
import { Component, type ReactNode, type RefObject } from 'react';

interface Point {
  node: Node;
  offset: number;
  /** How many characters of the box stand before it; absent for a point outside. */
  chars?: number;
}

function toPoint(box: Element, node: Node, offset: number): Point {
  if (!box.contains(node)) return { node, offset };
  const before = document.createRange();
  before.setStart(box, 0);
  before.setEnd(node, offset);
  return { node, offset, chars: before.toString().length };
}

/** Where the point lies in the box's present nodes. */
function locate(box: Element, { node, offset, chars }: Point): [Node, number] {
  if (chars === undefined) return [node, offset];
  const texts = document.createTreeWalker(box, NodeFilter.SHOW_TEXT);
  let rest = chars;
  while (texts.nextNode()) {
    const { length } = texts.currentNode as Text;
    if (rest <= length) return [texts.currentNode, rest];
    rest -= length;
  }
  return [box, box.childNodes.length];
}

type Ends = [anchor: Point, focus: Point] | null;

/** A class, since no hook runs just before React changes the page. */
export class KeepSelection extends Component<{ box: RefObject<Element | null>; children: ReactNode }> {
  override getSnapshotBeforeUpdate(): Ends {
    const box = this.props.box.current;
    const selection = getSelection();
    // Its range is asked first: the selection's own members have the browser lay the page out.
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

// Splits the elements of a Markdown document into frames and parts, so that a change at the end of a long element
// leaves its other parts unchanged. A block has the same structure whether it was parsed alone or as part of the text.
import type { Element, ElementContent, Root } from 'hast';
import type { List, Nodes, RootContent } from 'mdast';
import { isLoose } from './sourceBlocks';

export type Part = TreeBlock | Element | Root;

/** An element that is split into a frame and its content: a part for each item, row, inner block or run of lines. */
export interface TreeBlock {
  type: 'block';
  /**
   * The elements around the parts, outermost first. Empty if the block isn't split, or if it is the bare text of an
   * item.
   */
  frame: Element[];
  parts: Part[];
  /** The number of leading parts that are final: they stay the same objects while the text grows. */
  finalParts: number;
}

export const blockOf = (frame: Element[], parts: Part[], finalParts = 0): TreeBlock => ({
  type: 'block',
  frame,
  parts,
  finalParts,
});

/** At least this many finished lines of a streaming code block are set aside at a time. */
const CODE_RUN_LINES = 12;
/** This many lines at the end of a paragraph aren't set aside, because emphasis and links can span several lines. */
const PARAGRAPH_OPEN_LINES = 3;

const isElement = (node: Root['children'][number]): node is Element => node.type === 'element';
const emptied = (element: Element): Element => ({ ...element, children: [] });

export const countLines = (nodes: readonly ElementContent[]): number =>
  nodes.reduce((sum, node) => {
    if (node.type === 'text') return sum + node.value.split('\n').length - 1;
    return node.type === 'element' ? sum + countLines(node.children) : sum;
  }, 0);

export const CODE_RUN_CLASS = 'markdown-code-run';

/** Puts lines into their own box, which the browser doesn't have to lay out again while more lines follow. */
const run = (className: string, children: ElementContent[]): Element => ({
  type: 'element',
  tagName: 'span',
  properties: { className: [className] },
  children,
});

/** Splits the nodes at the offset `at` in the text node with this index. */
function cutAt(nodes: ElementContent[], index: number, text: string, at: number): [ElementContent[], ElementContent[]] {
  return [
    [...nodes.slice(0, index), { type: 'text', value: text.slice(0, at) }],
    [{ type: 'text', value: text.slice(at) }, ...nodes.slice(index + 1)],
  ];
}

/** Sets the finished lines of a code block aside, up to the last line break that isn't in a string or comment. */
export function splitCode(pre: Element): TreeBlock {
  const code = pre.children[0] as Element;
  const last = code.children.findLastIndex((child) => child.type === 'text' && child.value.includes('\n'));
  const text = code.children[last];
  const halves = text?.type === 'text' && cutAt(code.children, last, text.value, text.value.lastIndexOf('\n') + 1);
  const runs = halves && countLines(halves[0]) >= CODE_RUN_LINES ? halves : [code.children];
  return blockOf(
    [emptied(pre), emptied(code)],
    runs.map((lines) => run(CODE_RUN_CLASS, lines)),
  );
}

/** Splits a paragraph's content at a line break outside all markup. `line` is the source line where the rest begins. */
export function splitLines(
  content: ElementContent[],
  firstLine: number,
  lastLine: number,
): { done: Element; rest: Root; line: number } | undefined {
  let line = firstLine;
  let cut: { index: number; text: string; at: number; line: number } | undefined;
  for (const [index, node] of content.entries()) {
    // The line break of a <br> is in the text after it, and is counted there.
    if (node.type === 'element' && node.tagName !== 'br') line = node.position?.end.line ?? line;
    if (node.type !== 'text') continue;
    for (const { index: at } of node.value.matchAll(/\n/g)) {
      line += 1;
      if (line <= lastLine - PARAGRAPH_OPEN_LINES + 1) cut = { index, text: node.value, at: at + 1, line };
    }
  }
  // If a line break was written as a character reference, the lines can't be counted.
  if (!cut || line !== lastLine) return undefined;
  const [done, children] = cutAt(content, cut.index, cut.text, cut.at);
  return { done: run('markdown-line-run', done), rest: { type: 'root', children }, line: cut.line };
}

function splitTable(node: Element): TreeBlock {
  const body = node.children.filter(isElement).find((child) => child.tagName === 'tbody');
  if (!body) return blockOf([], [node]);
  const table = { ...node, children: node.children.filter((child) => isElement(child) && child !== body) };
  return blockOf([table, emptied(body)], body.children.filter(isElement));
}

/** Pairs each node that renders something with its element. The remaining elements have no position in the source. */
export function pairUp(nodes: readonly RootContent[], parent: Element | Root) {
  const rest = [...parent.children].filter(isElement).reverse();
  const pairs = nodes.flatMap((node, index) => {
    const element = node.type === 'definition' || node.type === 'footnoteDefinition' ? undefined : rest.pop();
    return element ? [{ node, element, index }] : [];
  });
  return { pairs, rest };
}

const CONTAINER_TAGS = ['ul', 'ol', 'li', 'blockquote', 'p'];

export class BlockSplitter {
  readonly #tightLists = new WeakSet<List>();
  readonly #splitsContainers: boolean;

  /** `whole` names the elements that must not be split, because the caller renders them itself. */
  constructor(private readonly whole: ReadonlySet<string>) {
    this.#splitsContainers = this.maySplit(...CONTAINER_TAGS);
  }

  maySplit(...tags: string[]): boolean {
    return !tags.some((tag) => this.whole.has(tag));
  }

  isTight(list: List): boolean {
    return this.#tightLists.has(list);
  }

  /**
   * Marks every list as loose, so that each block of an item becomes an element. `split` undoes this for tight lists.
   */
  prepare(node: Nodes): void {
    if (!this.#splitsContainers || !['root', 'blockquote', 'list', 'listItem'].includes(node.type)) return;
    if (node.type === 'list' && !isLoose(node)) {
      this.#tightLists.add(node);
      node.spread = true;
    }
    if ('children' in node) for (const child of node.children) this.prepare(child);
  }

  /** `isBare` says that the node is in an item of a tight list, where paragraphs have no element. */
  split(node: RootContent, element: Element, isBare: boolean): TreeBlock {
    if (node.type === 'table' && this.maySplit('table', 'tbody')) return splitTable(element);
    if (!this.#splitsContainers) return blockOf([], [element]);
    if (node.type === 'paragraph') {
      return blockOf(isBare ? [] : [emptied(element)], [{ type: 'root', children: element.children }]);
    }
    if (node.type !== 'list' && node.type !== 'listItem' && node.type !== 'blockquote') return blockOf([], [element]);
    const frame = emptied(element);
    // A list's class says whether any item is a task, which the finished frame of a growing list can't know yet.
    if (node.type === 'list') frame.properties = { ...frame.properties, className: undefined };
    const isBareInside = node.type === 'list' ? this.isTight(node) : node.type === 'listItem' && isBare;
    const { pairs } = pairUp(node.children, element);
    return blockOf(
      [frame],
      pairs.map((child) => this.split(child.node, child.element, isBareInside)),
    );
  }
}

// Splits the lists, tables and code blocks of a Markdown document into frames and parts, so that a change at the end of
// a long one leaves its other parts unchanged.
import type { Element, ElementContent, Root } from 'hast';
import type { RootContent } from 'mdast';

/** A block with a part for each item, row or run of lines. Any other block has a single part. */
export interface TreeBlock {
  /** The elements around the parts, outermost first. Empty if the block isn't split. */
  frame: Element[];
  parts: Element[];
  /** The number of leading parts that are final: they stay the same objects while the text grows. */
  finalParts: number;
}

export const blockOf = (frame: Element[], parts: Element[], finalParts = 0): TreeBlock => ({
  frame,
  parts,
  finalParts,
});

/** At least this many finished lines of a streaming code block are set aside at a time. */
const CODE_RUN_LINES = 12;

const isElement = (node: Root['children'][number]): node is Element => node.type === 'element';
const emptied = (element: Element): Element => ({ ...element, children: [] });

export const countLines = (nodes: readonly ElementContent[]): number =>
  nodes.reduce((sum, node) => {
    if (node.type === 'text') return sum + node.value.split('\n').length - 1;
    return node.type === 'element' ? sum + countLines(node.children) : sum;
  }, 0);

export const CODE_RUN_CLASS = 'markdown-code-run';

/** Puts lines into their own box, which the browser doesn't have to lay out again while more lines follow. */
const run = (children: ElementContent[]): Element => ({
  type: 'element',
  tagName: 'span',
  properties: { className: [CODE_RUN_CLASS] },
  children,
});

/** Sets the finished lines of a code block aside, up to the last line break that isn't in a string or comment. */
export function splitCode(pre: Element): TreeBlock {
  const code = pre.children[0] as Element;
  const frame = [emptied(pre), emptied(code)];
  const last = code.children.findLastIndex((child) => child.type === 'text' && child.value.includes('\n'));
  const text = code.children[last];
  if (text?.type !== 'text') return blockOf(frame, [run(code.children)]);
  const end = text.value.lastIndexOf('\n') + 1;
  const done = [...code.children.slice(0, last), { ...text, value: text.value.slice(0, end) }];
  const rest = [{ ...text, value: text.value.slice(end) }, ...code.children.slice(last + 1)];
  return blockOf(frame, countLines(done) < CODE_RUN_LINES ? [run(code.children)] : [run(done), run(rest)]);
}

export function splitList(node: Element): TreeBlock {
  // The class says whether any item is a task, which the finished frame of a growing list can't know yet.
  const frame = { ...emptied(node), properties: { ...node.properties, className: undefined } };
  return blockOf([frame], node.children.filter(isElement));
}

export function splitTable(node: Element): TreeBlock {
  const body = node.children.filter(isElement).find((child) => child.tagName === 'tbody');
  if (!body) return blockOf([], [node]);
  const table = { ...node, children: node.children.filter((child) => isElement(child) && child !== body) };
  return blockOf([table, emptied(body)], body.children.filter(isElement));
}

/** Pairs each node that renders something with its element. The remaining elements have no position in the source. */
export function pairUp(nodes: readonly RootContent[], parent: Root) {
  const rest = parent.children.filter(isElement).reverse();
  const pairs = nodes.flatMap((node, index) => {
    const element = node.type === 'definition' || node.type === 'footnoteDefinition' ? undefined : rest.pop();
    return element ? [{ node, element, index }] : [];
  });
  return { pairs, rest };
}

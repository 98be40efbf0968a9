// The drawn pieces of a text. A block is a top-level element; lists and tables are kept as a frame with a part for
// each item or row, so that a long one can grow without being drawn again.
import type { Element, ElementContent, Nodes, Properties, Root } from 'hast';
import { toJsxRuntime, type Components } from 'hast-util-to-jsx-runtime';
import { cloneElement, createElement, Fragment, type ReactElement, type ReactNode } from 'react';
import { jsx, jsxs } from 'react/jsx-runtime';

export type PartNode = Root['children'][number];

export interface Part {
  node: PartNode;
  drawn: ReactNode;
  /** How many words it has that can fade. */
  words: number;
  /** When its last fade is over and it can be drawn without spans (epoch milliseconds); 0 when it has none. */
  fadesUntil: number;
}

export interface Block {
  /** Where it starts in the source: its identity while the text grows. */
  key: number;
  /** The elements around the parts, outermost first; empty when the block is its one part. */
  frame: Element[];
  parts: Part[];
  drawn?: ReactNode;
}

const isElement = (node: Nodes): node is Element => node.type === 'element';

/** Takes a list or table apart. Elements that the caller draws with components of its own stay whole. */
export function splitBlock(node: PartNode, whole: ReadonlySet<string>): { frame: Element[]; parts: PartNode[] } {
  if (isElement(node) && !whole.has(node.tagName)) {
    if (node.tagName === 'ul' || node.tagName === 'ol') {
      return { frame: [{ ...node, children: [] }], parts: node.children.filter(isElement) };
    }
    const body = node.tagName === 'table' ? node.children.filter(isElement).find((child) => child.tagName === 'tbody') : undefined;
    if (body && !whole.has('tbody')) {
      const head = node.children.filter((child) => isElement(child) && child !== body);
      return { frame: [{ ...node, children: head }, { ...body, children: [] }], parts: body.children.filter(isElement) };
    }
  }
  return { frame: [], parts: [node] };
}

/** Wraps lines of a code block that still streams, each run in a box of its own that need not be laid out again. */
export const codeRun = (children: ElementContent[]): Element =>
  ({ type: 'element', tagName: 'span', properties: { className: ['markdown-code-run'] }, children });

export const drawNode = (node: Nodes, components: Components): ReactElement =>
  toJsxRuntime(node, { Fragment, jsx, jsxs, components, ignoreInvalidStyle: true, passKeys: true, passNode: true });

export function drawBlock(block: Block, components: Components): ReactNode {
  const parts = block.parts.map((part, index) => createElement(Fragment, { key: index }, part.drawn));
  const content = block.frame.reduceRight<ReactNode>((inner, element) => {
    const outer = drawNode(element, components) as ReactElement<{ children?: ReactNode }>;
    return outer.props.children === undefined
      ? cloneElement(outer, undefined, inner)
      : cloneElement(outer, undefined, outer.props.children, inner);
  }, parts);
  return createElement(Fragment, { key: block.key }, content);
}

const sameProperties = (a: Properties, b: Properties): boolean => JSON.stringify(a) === JSON.stringify(b);

/** Whether two trees draw the same; where they stand in the source does not matter. */
export function sameNode(a: Nodes, b: Nodes): boolean {
  if (a === b) return true;
  if (a.type !== b.type) return false;
  if ('value' in a) return a.value === (b as typeof a).value;
  if (isElement(a) && (a.tagName !== (b as Element).tagName || !sameProperties(a.properties, (b as Element).properties))) return false;
  if (!('children' in a)) return true;
  const others = (b as Element).children;
  return a.children.length === others.length && a.children.every((child, index) => sameNode(child, others[index]!));
}

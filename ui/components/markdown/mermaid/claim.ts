// Marks the code blocks that become diagrams: those with the language "mermaid" and a closed fence, so that an
// incomplete diagram is never drawn.
import type { Element, Nodes, Properties, Root } from 'hast';
import type { Code } from 'mdast';
import { defaultHandlers } from 'remark-rehype';
import { isOpenFence } from '../sourceBlocks';
import { MAX_MERMAID_DIAGRAMS_PER_MESSAGE } from './limits';

declare module 'hast' {
  interface ElementData {
    /** Set on `pre` elements. */
    isFenceClosed?: boolean;
  }
}

const MERMAID_DATA_ATTR = 'dataMermaidDiagram';
const MERMAID_RENDERABLE_VALUE = 'true';
export const MERMAID_LIMIT_VALUE = 'limit';

/**
 * Creates the elements of a code block, and records whether its fence is closed, which only the Markdown tree knows.
 */
export const codeWithFenceState = (state: Parameters<typeof defaultHandlers.code>[0], node: Code): Element => ({
  ...defaultHandlers.code(state, node),
  data: { isFenceClosed: !isOpenFence(node) },
});

function forEachPre(node: Nodes, visit: (pre: Element) => void): void {
  if (node.type === 'element' && node.tagName === 'pre') visit(node);
  else if ('children' in node) for (const child of node.children) forEachPre(child, visit);
}

function codeOf(pre: Element): Element | undefined {
  const [code] = pre.children;
  return code?.type === 'element' && code.tagName === 'code' ? code : undefined;
}

const claimedLanguage = ({ className }: Properties): boolean =>
  Array.isArray(className) && className.includes('language-mermaid');

export function rehypeMermaidBlocks() {
  return (tree: Root): void =>
    forEachPre(tree, (pre) => {
      const code = codeOf(pre);
      if (!code || !claimedLanguage(code.properties) || !pre.data?.isFenceClosed) return;
      // Without a language, the highlighter leaves the source as a single text node.
      delete code.properties.className;
      pre.properties[MERMAID_DATA_ATTR] = MERMAID_RENDERABLE_VALUE;
    });
}

/**
 * Marks the diagrams in a part of a message that exceed the message's limit. `before` is the number of diagrams before
 * the part. Returns the number in the part. This is not a stage of the pipeline, because the pipeline only sees the end
 * of streaming text.
 */
export function limitDiagrams(part: Element | Root, before: number): number {
  let count = 0;
  forEachPre(part, (pre) => {
    if (!readMermaidClaim(pre)) return;
    count += 1;
    if (before + count > MAX_MERMAID_DIAGRAMS_PER_MESSAGE) pre.properties[MERMAID_DATA_ATTR] = MERMAID_LIMIT_VALUE;
  });
  return count;
}

export function readMermaidClaim(pre: Element): typeof MERMAID_RENDERABLE_VALUE | typeof MERMAID_LIMIT_VALUE | false {
  const claim = pre.properties[MERMAID_DATA_ATTR];
  return (claim === MERMAID_RENDERABLE_VALUE || claim === MERMAID_LIMIT_VALUE) && claim;
}

export function extractMermaidSource(pre: Element): string | null {
  const text = codeOf(pre)?.children[0];
  return text?.type === 'text' ? text.value : null;
}

// Determines which blocks of streaming Markdown can't be changed by any later character. A wrong "yes" would leave a
// reply rendered incorrectly, so in case of doubt, the answer is "no" and the block is simply parsed again.
import type { Code, List, Nodes, RootContent } from 'mdast';

export const startOf = (node: Nodes): number => node.position?.start.offset ?? 0;
export const endOf = (node: Nodes): number => node.position?.end.offset ?? 0;

export const lineStart = (text: string, offset: number): number =>
  offset > 0 ? text.lastIndexOf('\n', offset - 1) + 1 : 0;

/** Returns the offset after the line break that ends this line, or 0 while the line is incomplete. */
export const nextLine = (text: string, offset: number): number => text.indexOf('\n', offset) + 1;

const hasBlankLine = (text: string): boolean => /\n[ \t]*\r?\n/.test(text);

/** A fenced code block without its closing line, at any level. It may still be growing. */
export const isOpenFence = (node: Nodes): node is Code => node.type === 'code' && node.data?.fence === 'open';

/** After indented code, the parser recognises fewer lines as the start of a list. */
export const isIndentedCode = (node: Nodes | undefined): boolean => node?.type === 'code' && !node.data?.fence;

/** Whether a line that is still being written may turn out to be the next item of the list above it. */
const mayBecomeItem = (text: string, offset: number): boolean =>
  nextLine(text, offset) === 0 && /^(?:[-+*](?:[ \t].*)?|\d{1,9}(?:[.)].*)?)$/.test(text.slice(offset));

function isFinal(node: RootContent, next: RootContent | undefined, text: string): boolean {
  const end = endOf(node);
  const isClosedFence = node.type === 'code' && node.data?.fence === 'closed';
  if (node.type === 'heading' || node.type === 'thematicBreak' || isClosedFence) {
    return nextLine(text, end) > 0;
  }
  if (next === undefined) return false;
  const start = startOf(next);
  if (hasBlankLine(text.slice(end, start))) return node.type !== 'list' || !mayBecomeItem(text, start);
  // Without a blank line between them, the next block can still become part of this one until it has two complete
  // lines. For example, a table is only recognised once the line below its header is complete.
  const second = nextLine(text, start);
  return second > 0 && nextLine(text, second) > 0;
}

/** Returns how many of the first blocks are final and not needed to parse the text after them. */
export function countFinalBlocks(nodes: readonly RootContent[], text: string): number {
  let count = 0;
  for (const [index, node] of nodes.entries()) {
    if (!isFinal(node, nodes[index + 1], text)) break;
    if (!isIndentedCode(node)) count = index + 1;
  }
  return count;
}

/** Returns how many of a list's items are final: all before the last one that can't turn out to be something else. */
export const countFinalItems = (list: List, text: string): number =>
  Math.max(
    0,
    list.children.findLastIndex((item) => {
      // An item without content may still turn out to be text of the previous item, and `* *` a horizontal rule.
      const mayBecomeRule = nextLine(text, startOf(item)) === 0 && /^[-*\s]+$/.test(text.slice(startOf(item)));
      return item.children.length > 0 && !mayBecomeRule;
    }),
  );

export const isLoose = (list: List): boolean => Boolean(list.spread) || list.children.some((item) => item.spread);

/** Whether the first items of a list are enough to make it a loose one. */
export const startsLoose = (list: List, items: number, text: string): boolean =>
  list.children.slice(0, items).some((item, index) => {
    const next = list.children[index + 1];
    return Boolean(item.spread) || (next !== undefined && hasBlankLine(text.slice(endOf(item), startOf(next))));
  });

/** Two lists are one if they have the same marker: the same bullet, or the same character after the number. */
export const listMarker = (list: List, text: string): string | undefined =>
  /^\d{0,9}([-+*.)])/.exec(text.slice(startOf(list), startOf(list) + 10))?.[1];

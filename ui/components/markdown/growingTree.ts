// The HTML tree of one Markdown text, in blocks. While the text grows, only its end is parsed: blocks that are final
// stay as they are, and of a long list, table or code block at the end only the last item, row or lines are read again.
import type { Element, ElementContent, Root } from 'hast';
import type { Root as MarkdownRoot, RootContent } from 'mdast';
import type { Pipeline } from './pipeline';
import {
  countFinalBlocks,
  countFinalItems,
  endOf,
  isLoose,
  isOpenFence,
  lineStart,
  listMarker,
  nextLine,
  startOf,
  startsLoose,
} from './sourceBlocks';

export type PartNode = Root['children'][number];

/** A top-level element. Lists, tables and code that streams are a frame with a part for each item, row or run of lines. */
export interface TreeBlock {
  /** Where it starts in the source: its identity while the text grows. */
  key: number;
  /** The elements around the parts, outermost first; empty when the block is its one part. */
  frame: Element[];
  parts: PartNode[];
  /** So many leading parts are final: the same objects as long as the text grows. */
  finalParts: number;
}

/** The last block of the text once some of its parts are final and no longer parsed. */
interface OpenBlock extends Pick<TreeBlock, 'key' | 'frame' | 'parts'> {
  type: RootContent['type'];
  /** Where its first line starts in the source. */
  start: number;
  /** What must stand before the rest of its source for the parser to go on with it. */
  prefix: string;
  /** For a list: its marker, whether its final items alone make it loose, and whether they were built so. */
  marker?: string;
  startsLoose?: boolean;
  builtLoose?: boolean;
}

/** So many finished lines of a streaming code block are set aside at a time. */
const CODE_RUN_LINES = 12;

const isElement = (node: PartNode): node is Element => node.type === 'element';

const countLines = (nodes: readonly ElementContent[]): number =>
  nodes.reduce((sum, node) => {
    if (node.type === 'text') return sum + node.value.split('\n').length - 1;
    return node.type === 'element' ? sum + countLines(node.children) : sum;
  }, 0);

export const CODE_RUN_CLASS = 'markdown-code-run';

/** Lines of a code block in a box of their own, which need not be laid out again while others follow. */
const codeRun = (children: ElementContent[]): Element => ({
  type: 'element',
  tagName: 'span',
  properties: { className: [CODE_RUN_CLASS] },
  children,
});

type Split = Pick<TreeBlock, 'frame' | 'parts'>;

/** Sets the finished lines of a code block aside, up to the last line break that lies in no string or comment. */
function splitCode(pre: Element): Split {
  const code = pre.children[0] as Element;
  const frame = [
    { ...pre, children: [] },
    { ...code, children: [] },
  ];
  const last = code.children.findLastIndex((child) => child.type === 'text' && child.value.includes('\n'));
  const text = code.children[last];
  if (text?.type === 'text') {
    const cut = text.value.lastIndexOf('\n') + 1;
    const done = [...code.children.slice(0, last), { ...text, value: text.value.slice(0, cut) }];
    const rest = [{ ...text, value: text.value.slice(cut) }, ...code.children.slice(last + 1)];
    if (countLines(done) >= CODE_RUN_LINES) return { frame, parts: [codeRun(done), codeRun(rest)] };
  }
  return { frame, parts: [codeRun(code.children)] };
}

function splitList(node: Element): Split {
  // Its class says whether any item is a task, which the finished frame of a growing list cannot know.
  const properties = { ...node.properties, className: undefined };
  return { frame: [{ ...node, properties, children: [] }], parts: node.children.filter(isElement) };
}

function splitTable(node: Element): Split {
  const body = node.children.filter(isElement).find((child) => child.tagName === 'tbody');
  if (!body) return { frame: [], parts: [node] };
  const table = { ...node, children: node.children.filter((child) => isElement(child) && child !== body) };
  return { frame: [table, { ...body, children: [] }], parts: body.children.filter(isElement) };
}

export class GrowingTree {
  #source = '';
  #growing = false;
  /** The blocks that are final, and where the source of the others begins. */
  #finished: TreeBlock[] = [];
  #tailStart = 0;
  #open: OpenBlock | undefined;

  /** `whole` names the elements that must not be taken apart, since the caller draws them itself. */
  constructor(
    private readonly pipeline: Pipeline,
    private readonly whole: ReadonlySet<string>,
  ) {}

  update(source: string, growing: boolean): TreeBlock[] {
    // A complete text is parsed as a whole: a link definition at its end changes blocks that stand before it.
    if (!growing || !this.#growing || !source.startsWith(this.#source)) this.#startOver();
    this.#source = source;
    this.#growing = growing;
    return this.#readTail();
  }

  #startOver(): void {
    this.#finished = [];
    this.#open = undefined;
    this.#tailStart = 0;
  }

  /** Has the last block parsed from its start again. */
  #reopen(open: OpenBlock): void {
    this.#open = undefined;
    this.#tailStart = open.start;
  }

  #readTail(): TreeBlock[] {
    const prefix = this.#open?.prefix ?? '';
    const text = prefix + this.#source.slice(this.#tailStart);
    const shift = this.#tailStart - prefix.length;
    const tree = this.pipeline.parse(text);
    const nodes = tree.children;
    if (this.#open && !this.#fitsOpen(this.#open, nodes, text)) return this.#readTail();

    const open = this.#open;
    const finals = this.#growing ? countFinalBlocks(nodes, text) : 0;
    if (finals > 0) {
      const next = nodes[finals];
      this.#tailStart = shift + (next ? lineStart(text, startOf(next)) : nextLine(text, endOf(nodes[finals - 1]!)));
      this.#open = undefined;
    }

    const { elements, footnotes } = this.#toElements(tree, text);
    const tail: TreeBlock[] = [];
    for (const [index, node] of nodes.entries()) {
      const element = elements.get(startOf(node));
      if (!element) continue;
      const block = this.#toBlock(node, element, text, shift, index === 0 ? open : undefined);
      if (index < finals) this.#finished.push({ ...block, finalParts: block.parts.length });
      else tail.push(index === finals && this.#growing ? this.#setPartsAside(block, node, text, shift) : block);
    }
    // The list of footnotes has no place in the source and is complete only once the text is.
    if (!this.#growing) tail.push(...footnotes.map((node) => ({ key: -1, frame: [], parts: [node], finalParts: 0 })));
    return [...this.#finished, ...tail];
  }

  /** Whether the text goes on with the open block as it was built; if not, the block is given up or ended. */
  #fitsOpen(open: OpenBlock, nodes: readonly RootContent[], text: string): boolean {
    const head = nodes[0];
    if (open.type === 'table') return true;
    if (open.type === 'code') {
      if (nodes.length === 1 && head && isOpenFence(head, text)) return true;
      this.#reopen(open);
      return false;
    }
    const list = head?.type === 'list' && listMarker(head, text) === open.marker ? head : undefined;
    const loose = open.startsLoose === true || (list !== undefined && isLoose(list));
    if (loose !== open.builtLoose) {
      this.#reopen(open);
      return false;
    }
    if (list) {
      list.spread = loose;
    } else {
      this.#finished.push({ key: open.key, frame: open.frame, parts: open.parts, finalParts: open.parts.length });
      this.#open = undefined;
    }
    return true;
  }

  /** The elements by the place in the source from which they come. */
  #toElements(tree: MarkdownRoot, text: string): { elements: Map<number, PartNode>; footnotes: PartNode[] } {
    const elements = new Map<number, PartNode>();
    const footnotes: PartNode[] = [];
    for (const node of this.pipeline.toHtml(tree, text).children) {
      if (node.position?.start.offset !== undefined) elements.set(node.position.start.offset, node);
      else if (node.type === 'element') footnotes.push(node);
    }
    return { elements, footnotes };
  }

  #toBlock(node: RootContent, element: PartNode, text: string, shift: number, open: OpenBlock | undefined): TreeBlock {
    const { frame, parts } = this.#split(node, element, text);
    if (!open) return { key: startOf(node) + shift, frame, parts, finalParts: 0 };
    // What follows an open table can turn out not to be a row; the parser then sees a table without any.
    const added = frame.length > 0 ? parts : [];
    return { key: open.key, frame: open.frame, parts: [...open.parts, ...added], finalParts: open.parts.length };
  }

  #split(node: RootContent, element: PartNode, text: string): Split {
    const drawsWhole = (...tags: string[]): boolean => tags.some((tag) => this.whole.has(tag));
    if (isElement(element) && !drawsWhole(element.tagName)) {
      if (node.type === 'list') return splitList(element);
      if (node.type === 'table' && !drawsWhole('tbody')) return splitTable(element);
      if (this.#growing && isOpenFence(node, text) && !drawsWhole('code')) return splitCode(element);
    }
    return { frame: [], parts: [element] };
  }

  /** Sees to it that the final parts of the last block are not parsed again. */
  #setPartsAside(block: TreeBlock, node: RootContent, text: string, shift: number): TreeBlock {
    const open = this.#open;
    const earlier = open?.parts.length ?? 0;
    const count = node.type === 'list' ? countFinalItems(node, text) : block.parts.length - earlier - 1;
    if (block.frame.length === 0 || count <= 0) return block;

    const parts = block.parts.slice(0, earlier + count);
    const firstLine = lineStart(text, startOf(node));
    const secondLine = nextLine(text, startOf(node));
    let rest = secondLine;
    let prefix = '';
    if (node.type === 'list') {
      rest = lineStart(text, startOf(node.children[count]!));
    } else if (node.type === 'table') {
      rest = lineStart(text, startOf(node.children[count + 1]!));
      prefix = text.slice(firstLine, nextLine(text, secondLine));
    } else {
      for (let lines = countLines(parts.slice(earlier) as Element[]); lines > 0; lines -= 1)
        rest = nextLine(text, rest);
      prefix = text.slice(firstLine, secondLine);
    }

    this.#open = {
      type: node.type,
      key: block.key,
      frame: block.frame,
      parts,
      start: open?.start ?? firstLine + shift,
      prefix,
    };
    if (node.type === 'list') {
      this.#open.marker = listMarker(node, text);
      this.#open.startsLoose = open?.startsLoose || startsLoose(node, count, text);
      this.#open.builtLoose = isLoose(node);
    }
    this.#tailStart = rest + shift;
    return { ...block, finalParts: parts.length };
  }
}

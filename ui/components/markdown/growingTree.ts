// Builds the HTML tree of a Markdown document, in blocks. While the text is streaming, only its last block is parsed
// again, and of a list, table or code block only the last item, row or lines.
import type { Element } from 'hast';
import type { RootContent } from 'mdast';
import type { Pipeline } from './pipeline';
import { mayReferTo } from './sharedDefinitions';
import {
  countFinalBlocks,
  countFinalItems,
  endOf,
  isIndentedCode,
  isLoose,
  isOpenFence,
  lineStart,
  listMarker,
  nextLine,
  startOf,
  startsLoose,
} from './sourceBlocks';
import { blockOf, countLines, pairUp, splitCode, splitList, splitTable, type TreeBlock } from './treeBlocks';

interface FinalBlock extends TreeBlock {
  /** The part of the source that contains the block and all that the parser needs before it. */
  start: number;
  end: number;
}

/** The last block of the text, once some of its parts are final and no longer parsed. */
interface OpenBlock extends Pick<TreeBlock, 'frame' | 'parts'> {
  type: RootContent['type'];
  /** The offset of its first line in the source. */
  start: number;
  /** Text that the parser needs before the rest of the block's source, so that it continues the block. */
  prefix: string;
  /** For a list: its marker, the next number, whether its final items alone make it loose, and were built that way. */
  marker?: string;
  next?: number;
  startsLoose?: boolean;
  builtLoose?: boolean;
}

const skipLines = (text: string, offset: number, lines: number): number =>
  Array.from({ length: lines }).reduce<number>((at) => nextLine(text, at), offset);

export class GrowingTree {
  #source = '';
  #growing = false;
  /** The final blocks, and the offset in the source where the other blocks begin. */
  #finished: FinalBlock[] = [];
  #tailStart = 0;
  #open: OpenBlock | undefined;

  /** `whole` names the elements that must not be split, because the caller renders them itself. */
  constructor(
    private readonly pipeline: Pipeline,
    private readonly whole: ReadonlySet<string>,
  ) {}

  /** The offset in the source from which the next update parses the text again. */
  get tailStart(): number {
    return this.#tailStart;
  }

  update(source: string, growing: boolean): TreeBlock[] {
    // Complete text is parsed as a whole, because a link definition at its end changes blocks before it.
    if (!growing || !this.#growing || source.slice(0, this.#source.length) !== this.#source) {
      this.#finished = [];
      this.#open = undefined;
      this.#tailStart = 0;
    }
    this.#source = source;
    this.#growing = growing;
    return this.#readTail();
  }

  /** Parses the blocks again that may refer to these labels, because their definitions have been found. */
  readAgain(labels: ReadonlySet<string>): TreeBlock[] {
    this.#finished = this.#finished.map((block) => {
      const text = this.#source.slice(block.start, block.end);
      if (!mayReferTo(text, labels)) return block;
      const { frame, parts } = new GrowingTree(this.pipeline, this.whole).update(text, true).at(-1) ?? block;
      return { ...block, frame, parts, finalParts: parts.length };
    });
    if (this.#open) this.#reopen(this.#open);
    return this.#readTail();
  }

  /** Parses the last block from its start again. */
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

    const { pairs, rest: footnotes } = pairUp(nodes, this.pipeline.toHtml(tree, text));
    const tail: TreeBlock[] = [];
    for (const { node, element, index } of pairs) {
      const continued = index === 0 ? open : undefined;
      const block = this.#toBlock(node, element, continued);
      if (index < finals) {
        const before = isIndentedCode(nodes[index - 1]) ? this.#finished.at(-1) : continued;
        this.#finish(block, before?.start ?? lineStart(text, startOf(node)) + shift, endOf(node) + shift);
      } else if (index === finals && this.#growing) {
        tail.push(this.#setPartsAside(block, node, text, shift));
      } else {
        tail.push(block);
      }
    }
    // The list of footnotes has no position in the source, and is only complete when the text is.
    if (!this.#growing) tail.push(...footnotes.map((node) => blockOf([], [node])));
    return [...this.#finished, ...tail];
  }

  /** Whether the new text still continues the open block. If not, discards the block, or moves it to the final ones. */
  #fitsOpen(open: OpenBlock, nodes: readonly RootContent[], text: string): boolean {
    const head = nodes[0];
    if (open.type === 'table') return true;
    if (open.type === 'code') {
      if (head && isOpenFence(head)) return true;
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
      list.start = open.next;
    } else {
      this.#finish(blockOf(open.frame, open.parts), open.start, this.#tailStart);
      this.#open = undefined;
    }
    return true;
  }

  #finish(block: TreeBlock, start: number, end: number): void {
    this.#finished.push({ ...block, finalParts: block.parts.length, start, end });
  }

  #toBlock(node: RootContent, element: Element, open: OpenBlock | undefined): TreeBlock {
    const block = this.#split(node, element);
    if (!open) return block;
    // The text after an open table may turn out not to be a row. The parser then returns a table without rows.
    const added = open.type === 'table' && block.frame.length === 0 ? [] : block.parts;
    return blockOf(open.frame, [...open.parts, ...added], open.parts.length);
  }

  #split(node: RootContent, element: Element): TreeBlock {
    const maySplit = (...tags: string[]) => !tags.some((tag) => this.whole.has(tag));
    if (this.#growing && isOpenFence(node) && maySplit('pre', 'code')) return splitCode(element);
    if (node.type === 'list' && maySplit('ul', 'ol')) return splitList(element);
    if (node.type === 'table' && maySplit('table', 'tbody')) return splitTable(element);
    return blockOf([], [element]);
  }

  /** Makes sure that the final parts of the last block aren't parsed again. */
  #setPartsAside(block: TreeBlock, node: RootContent, text: string, shift: number): TreeBlock {
    const open = this.#open;
    const earlier = open?.parts.length ?? 0;
    const count = node.type === 'list' ? countFinalItems(node, text) : block.parts.length - earlier - 1;
    if (block.frame.length === 0 || count <= 0) return block;

    const parts = block.parts.slice(0, earlier + count);
    const firstLine = lineStart(text, startOf(node));
    const secondLine = nextLine(text, startOf(node));
    let rest: number;
    let prefix = '';
    if (node.type === 'list') {
      rest = lineStart(text, startOf(node.children[count]!));
    } else if (node.type === 'table') {
      rest = lineStart(text, startOf(node.children[count + 1]!));
      prefix = text.slice(firstLine, nextLine(text, secondLine));
    } else {
      rest = skipLines(text, secondLine, countLines(parts.slice(earlier)));
      prefix = text.slice(firstLine, secondLine);
    }

    this.#open = {
      type: node.type,
      frame: block.frame,
      parts,
      start: open?.start ?? firstLine + shift,
      prefix,
    };
    if (node.type === 'list') {
      this.#open.marker = listMarker(node, text);
      this.#open.next = parseInt(text.slice(startOf(node.children[count - 1]!)), 10) + 1;
      this.#open.startsLoose = open?.startsLoose || startsLoose(node, count, text);
      this.#open.builtLoose = isLoose(node);
    }
    this.#tailStart = rest + shift;
    return { ...block, finalParts: parts.length };
  }
}

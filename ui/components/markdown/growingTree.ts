// Builds the HTML tree of a Markdown document, in blocks. While the text is streaming, only its end is parsed. Final
// blocks are kept. In a long list, table, code block or paragraph at the end, only the last item, row or lines are
// parsed again. The content of a quote or list item at the end is treated as streaming text of its own.
import type { Element, ElementContent, Root } from 'hast';
import type { Paragraph, RootContent } from 'mdast';
import { ContainerSource } from './containerSource';
import type { Pipeline } from './pipeline';
import { mayReferTo } from './sharedDefinitions';
import {
  countFinalBlocks,
  countFinalItems,
  endOf,
  followsBlankLine,
  isIndentedCode,
  isLoose,
  isOpenFence,
  lineStart,
  listMarker,
  nextLine,
  startOf,
  startsLoose,
} from './sourceBlocks';
import {
  blockOf,
  BlockSplitter,
  countLines,
  pairUp,
  splitCode,
  splitLines,
  type Part,
  type TreeBlock,
} from './treeBlocks';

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
  /** For a list: its marker, whether its final items alone make it loose, and whether they were built that way. */
  marker?: string;
  startsLoose?: boolean;
  builtLoose?: boolean;
}

/** The quote or list item at the end of the text, while a separate tree reads its content. */
interface Container {
  source: ContainerSource;
  tree: GrowingTree;
  /** Returns the last block of the text, with the given blocks inside the container. */
  around(inside: TreeBlock[]): TreeBlock;
}

/** A shorter quote or item is parsed as a whole. */
const LONG_CONTAINER_CHARS = 400;
/**
 * Once a paragraph is this long, its early lines are set aside. They are rendered in a box of their own, and the text
 * after the box begins on a new line, so a paragraph of normal length is never split.
 */
const LONG_PARAGRAPH_CHARS = 1500;
/** Replaces the lines that were set aside, because some lines can continue a paragraph but not begin one. */
const PARAGRAPH_PREFIX = 'x\n';

const skipLines = (text: string, offset: number, lines: number): number =>
  Array.from({ length: lines }).reduce<number>((at) => nextLine(text, at), offset);

export class GrowingTree {
  #source = '';
  #growing = false;
  /** The final blocks, and the offset in the source where the other blocks begin. */
  #finished: FinalBlock[] = [];
  #tailStart = 0;
  #open: OpenBlock | undefined;
  #container: Container | undefined;
  /** Whether there is a blank line between two of the blocks. */
  #isSpread = false;
  readonly #splitter: BlockSplitter;

  /**
   * `whole` names the elements that must not be split, because the caller renders them itself. `isBare` says that the
   * text is the content of an item in a tight list, and `byBlocks` that it grows by whole paragraphs.
   */
  constructor(
    private readonly pipeline: Pipeline,
    private readonly whole: ReadonlySet<string>,
    private readonly isBare = false,
    private readonly byBlocks = false,
  ) {
    this.#splitter = new BlockSplitter(whole);
  }

  update(source: string, growing: boolean): TreeBlock[] {
    // Complete text is parsed as a whole, because a link definition at its end changes blocks before it.
    if (!growing || !this.#growing || source.slice(0, this.#source.length) !== this.#source) this.#startOver();
    return this.#read(source, growing);
  }

  /** Parses the blocks again that may refer to these labels, because their definitions have been found. */
  readAgain(labels: ReadonlySet<string>): TreeBlock[] {
    this.#finished = this.#finished.map((block) => {
      const text = this.#source.slice(block.start, block.end);
      if (!mayReferTo(text, labels)) return block;
      const { frame, parts } = new GrowingTree(this.pipeline, this.whole).update(text, true).at(-1) ?? block;
      return { ...block, frame, parts, finalParts: parts.length };
    });
    this.#container = undefined;
    if (this.#open) this.#reopen(this.#open);
    return this.#readTail();
  }

  #startOver(): void {
    this.#finished = [];
    this.#open = undefined;
    this.#container = undefined;
    this.#tailStart = 0;
  }

  #read(source: string, growing: boolean): TreeBlock[] {
    this.#source = source;
    this.#growing = growing;
    const last = this.#readContainer();
    return last ? [...this.#finished, last] : this.#readTail();
  }

  /** Returns the last block, as long as the text continues inside the container. */
  #readContainer(): TreeBlock | undefined {
    const content = this.#container?.source.read(this.#source);
    if (this.#container && content !== undefined) {
      const { tree, around } = this.#container;
      const inside = tree.#read(content, true);
      // A blank line between the blocks of one item makes the whole list loose, so all of its items have to change.
      if (!tree.isBare || !tree.#isSpread) return around(inside);
    }
    this.#container = undefined;
    return undefined;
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

    this.#splitter.prepare(tree);
    const { pairs, rest: footnotes } = pairUp(nodes, this.pipeline.toHtml(tree, text));
    const tail: TreeBlock[] = [];
    for (const { node, element, index } of pairs) {
      const continued = index === 0 ? open : undefined;
      if (!continued && followsBlankLine(this.#source, startOf(node) + shift)) this.#isSpread = true;
      const block = this.#toBlock(node, element, continued);
      if (index < finals) {
        const before = isIndentedCode(nodes[index - 1]) ? this.#finished.at(-1) : continued;
        this.#finish(block, before?.start ?? lineStart(text, startOf(node)) + shift, endOf(node) + shift);
      } else if (index > finals || !this.#growing) tail.push(block);
      else if (node.type !== 'paragraph') tail.push(this.#setPartsAside(block, node, text, shift));
      else tail.push(this.byBlocks ? block : this.#setLinesAside(block, node, text, shift));
    }
    if (this.#growing && tail[0] && finals === nodes.length - 1) {
      this.#container = this.#findContainer(tail[0], nodes[finals]!, text, shift);
      tail[0] = this.#readContainer() ?? tail[0];
    }
    // The list of footnotes has no position in the source, and is only complete when the text is.
    if (!this.#growing) tail.push(...footnotes.map((node) => blockOf([], [node])));
    return [...this.#finished, ...tail];
  }

  /** Whether the new text still continues the open block. If not, discards the block, or moves it to the final ones. */
  #fitsOpen(open: OpenBlock, nodes: readonly RootContent[], text: string): boolean {
    const head = nodes[0];
    if (open.type === 'table') return true;
    if (open.type !== 'list') {
      if (open.type === 'code' ? head && isOpenFence(head) : head?.type === open.type) return true;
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
      this.#finish(blockOf(open.frame, open.parts), open.start, this.#tailStart);
      this.#open = undefined;
    }
    return true;
  }

  #finish(block: TreeBlock, start: number, end: number): void {
    this.#finished.push({ ...block, finalParts: block.parts.length, start, end });
  }

  #toBlock(node: RootContent, element: Element, open: OpenBlock | undefined): TreeBlock {
    const streamsCode = this.#growing && isOpenFence(node) && this.#splitter.maySplit('pre', 'code');
    const first = element.children[0];
    if (open?.type === 'paragraph' && first?.type === 'text') first.value = first.value.slice(PARAGRAPH_PREFIX.length);
    const block = streamsCode ? splitCode(element) : this.#splitter.split(node, element, this.isBare);
    if (!open) return block;
    // The text after an open table may turn out not to be a row. The parser then returns a table without rows.
    const added = open.type === 'table' && block.frame.length === 0 ? [] : block.parts;
    return blockOf(open.frame, [...open.parts, ...added], open.parts.length);
  }

  #findContainer(block: TreeBlock, node: RootContent, text: string, shift: number): Container | undefined {
    const container = node.type === 'list' ? node.children.at(-1) : node;
    if (container?.type !== 'blockquote' && container?.type !== 'listItem') return undefined;
    if (block.frame.length === 0 || text.length - startOf(container) < LONG_CONTAINER_CHARS) return undefined;
    const source = ContainerSource.of(container, text, shift);
    if (!source) return undefined;
    const isBare = node.type === 'list' && this.#splitter.isTight(node);
    const tree = new GrowingTree(this.pipeline, this.whole, isBare, this.byBlocks);
    const fill = (frame: Element[], inside: Part[]) => blockOf(frame, inside, tree.#finished.length);
    if (container.type === 'blockquote') return { source, tree, around: (inside) => fill(block.frame, inside) };

    const item = block.parts.at(-1) as TreeBlock;
    const earlier = block.parts.slice(0, -1);
    // The parser only recognises a task's checkbox when it reads the whole item. So the paragraph with the checkbox
    // must be final before the item's content is read separately, and is then kept.
    const mayBeTask = /^\S+ +\[[ \tx]\]/i.test(text.slice(startOf(container)));
    const kept = mayBeTask ? item.parts.slice(0, 1) : [];
    if (kept.length > 0 && countFinalBlocks(container.children, text) === 0) return undefined;
    const around = (inside: TreeBlock[]) =>
      blockOf(block.frame, [...earlier, fill(item.frame, [...kept, ...inside.slice(kept.length)])], earlier.length);
    return { source, tree, around };
  }

  /** Makes sure that the early lines of a long paragraph aren't parsed again. */
  #setLinesAside(block: TreeBlock, node: Paragraph, text: string, shift: number): TreeBlock {
    const content = block.parts.at(-1) as Element | Root;
    if (content.type !== 'root' || !node.position || endOf(node) - startOf(node) < LONG_PARAGRAPH_CHARS) return block;
    const { start, end } = node.position;
    const split = splitLines(content.children as ElementContent[], start.line + (this.#open ? 1 : 0), end.line);
    if (!split) return block;
    const parts = [...block.parts.slice(0, -1), split.done];
    const first = this.#open?.start ?? lineStart(text, startOf(node)) + shift;
    this.#open = { type: node.type, frame: block.frame, parts, start: first, prefix: PARAGRAPH_PREFIX };
    this.#tailStart = skipLines(text, startOf(node), split.line - start.line) + shift;
    return blockOf(block.frame, [...parts, split.rest], parts.length);
  }

  /** Makes sure that the final parts of the last block aren't parsed again. */
  #setPartsAside(block: TreeBlock, node: RootContent, text: string, shift: number): TreeBlock {
    const open = this.#open;
    const earlier = open?.parts.length ?? 0;
    const count = node.type === 'list' ? countFinalItems(node, text) : block.parts.length - earlier - 1;
    if (node.type === 'blockquote' || block.frame.length === 0 || count <= 0) return block;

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
      rest = skipLines(text, secondLine, countLines(parts.slice(earlier) as Element[]));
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
      this.#open.startsLoose = open?.startsLoose || startsLoose(node, count, text);
      this.#open.builtLoose = !this.#splitter.isTight(node);
    }
    this.#tailStart = rest + shift;
    return { ...block, finalParts: parts.length };
  }
}

// What is drawn of one Markdown text. Whatever stayed the same since the last time keeps its elements, so that React
// passes over it; new words fade in while the text grows.
import type { Element, Nodes, Root } from 'hast';
import { toJsxRuntime, type Components } from 'hast-util-to-jsx-runtime';
import { cloneElement, createElement, Fragment, type ReactElement, type ReactNode } from 'react';
import { jsx, jsxs } from 'react/jsx-runtime';
import { isSameList } from '@/ui/foundation/isSameList';
import type { GrowingTree, PartNode, TreeBlock } from './growingTree';
import { advanceRevealed, createWordFadeQueue, rehypeWordFade, resetQueue, WORD_FADE_DURATION_MS } from './wordFade';

interface DrawnPart {
  node: PartNode;
  drawn: ReactNode;
  words: number;
  /** When it can be drawn without word spans (epoch milliseconds); 0 once it is. */
  fadesUntil: number;
}

interface DrawnBlock {
  block: TreeBlock;
  parts: DrawnPart[];
  drawn: ReactNode;
  /** Nothing about it changes any more while the text grows. */
  settled: boolean;
}

/** Blocks stand in boxes of so many, so that neither React nor the browser goes through all of a long text. */
const BLOCKS_PER_RUN = 16;

interface Run {
  blocks: ReactNode[];
  drawn: ReactNode;
}

const isSameTag = (a: Element, b: Element): boolean =>
  a.tagName === b.tagName && JSON.stringify(a.properties) === JSON.stringify(b.properties);

/** Whether two trees draw the same; where they stand in the source does not matter. */
function isSameNode(a: Nodes, b: Nodes): boolean {
  if (a === b) return true;
  if (a.type !== b.type) return false;
  if ('value' in a) return a.value === (b as typeof a).value;
  if (!('children' in a)) return true;
  const other = b as Element;
  return (a.type !== 'element' || isSameTag(a, other)) && isSameNodes(a.children, other.children);
}

const isSameNodes = (a: readonly Nodes[], b: readonly Nodes[]): boolean =>
  a === b || (a.length === b.length && a.every((node, index) => isSameNode(node, b[index]!)));

export class MarkdownView {
  #source: string | undefined;
  #fading = false;
  #blocks = new Map<number, DrawnBlock>();
  #runs: Run[] = [];
  #drawn: ReactNode[] = [];
  /** A text that could not be drawn; what only adds to it is not tried. */
  #undrawable: string | undefined;
  readonly #queue = createWordFadeQueue();

  constructor(
    private readonly tree: GrowingTree,
    private readonly components: Components,
  ) {}

  /**
   * The drawn blocks, or nothing for a text that defeats the parser: one message must not take the window with it.
   * `fading` says that the text still grows and that its new words fade in.
   */
  draw(source: string, fading: boolean): ReactNode[] | undefined {
    if (this.#undrawable !== undefined && source.startsWith(this.#undrawable)) return undefined;
    try {
      return this.#drawAll(source, fading);
    } catch (error) {
      console.warn('[markdown] shown as plain text:', error);
      this.#undrawable = source;
      return undefined;
    }
  }

  #drawAll(source: string, fading: boolean): ReactNode[] {
    if (source === this.#source && fading === this.#fading) return this.#drawn;
    const switchedOn = fading && !this.#fading;
    const now = Date.now();
    if (switchedOn) resetQueue(this.#queue);
    else if (fading) advanceRevealed(this.#queue, now);
    this.#source = source;
    this.#fading = fading;

    this.#queue.total = 0;
    const blocks = this.tree.update(source, fading).map((block) => this.#drawBlock(block, now));
    if (switchedOn) this.#queue.revealed = this.#queue.total;
    this.#blocks = new Map(blocks.map((drawn) => [drawn.block.key, drawn]));
    this.#runs = Array.from({ length: Math.ceil(blocks.length / BLOCKS_PER_RUN) }, (_, index) => {
      const run = blocks.slice(index * BLOCKS_PER_RUN, (index + 1) * BLOCKS_PER_RUN).map(({ drawn }) => drawn);
      const before = this.#runs[index];
      if (before && isSameList(run, before.blocks)) return before;
      return { blocks: run, drawn: createElement('div', { key: index, className: 'markdown-run' }, run) };
    });
    this.#drawn = this.#runs.map(({ drawn }) => drawn);
    return this.#drawn;
  }

  #drawBlock(block: TreeBlock, now: number): DrawnBlock {
    const before = this.#blocks.get(block.key);
    if (before?.settled && before.block === block) {
      for (const part of before.parts) this.#queue.total += part.words;
      return before;
    }
    const parts = block.parts.map((node, index) => {
      const known = before?.parts[index];
      return this.#fading ? this.#drawFading(node, index < block.finalParts, known, now) : this.#drawPlain(node, known);
    });
    const isSame = before && isSameList(parts, before.parts) && isSameNodes(block.frame, before.block.frame);
    const settled = block.finalParts === parts.length && parts.every((part) => part.fadesUntil === 0);
    return { block, parts, settled, drawn: isSame ? before.drawn : this.#assemble(block, parts) };
  }

  #drawPlain(node: PartNode, known: DrawnPart | undefined): DrawnPart {
    if (known?.fadesUntil === 0 && isSameNode(known.node, node)) return known;
    return { node, drawn: this.#toReact(node), words: 0, fadesUntil: 0 };
  }

  #drawFading(node: PartNode, isFinal: boolean, known: DrawnPart | undefined, now: number): DrawnPart {
    const queue = this.#queue;
    if (known?.node === node) {
      queue.total += known.words;
      if (known.fadesUntil === 0 || known.fadesUntil > now) return known;
      return { ...known, drawn: this.#toReact(node), fadesUntil: 0 };
    }
    queue.first = queue.total;
    const tree: Root = { type: 'root', children: [node] };
    rehypeWordFade(queue)(tree);
    const words = queue.total - queue.first;
    const isRevealed = queue.total <= queue.revealed;
    // Final text needs no word spans once its fades are over; a long reply would fill the page with them.
    if (words === 0 || (isFinal && isRevealed)) return { node, drawn: this.#toReact(node), words, fadesUntil: 0 };
    const lastStart = isRevealed ? now : (queue.surfaceAt[queue.total - 1] ?? now);
    return { node, drawn: this.#toReact(tree), words, fadesUntil: lastStart + WORD_FADE_DURATION_MS };
  }

  #toReact(node: Nodes): ReactElement {
    const { components } = this;
    return toJsxRuntime(node, { Fragment, jsx, jsxs, components, ignoreInvalidStyle: true, passNode: true });
  }

  /** Puts the parts into the block's frame, the innermost element first. */
  #assemble(block: TreeBlock, parts: readonly DrawnPart[]): ReactNode {
    const children = parts.map(({ drawn }, index) => createElement(Fragment, { key: index }, drawn));
    const content = block.frame.reduceRight<ReactNode>((inner, element) => {
      const outer = this.#toReact(element) as ReactElement<{ children?: ReactNode }>;
      const own = outer.props.children;
      return own === undefined ? cloneElement(outer, undefined, inner) : cloneElement(outer, undefined, own, inner);
    }, children);
    return createElement(Fragment, { key: block.key }, content);
  }
}

// Renders one Markdown document. Everything that has not changed since the last render keeps its elements, so that
// React skips it. New words fade in while the text is streaming.
import type { Element, Nodes, Root } from 'hast';
import { toJsxRuntime, type Components } from 'hast-util-to-jsx-runtime';
import { cloneElement, createElement, Fragment, type ReactElement, type ReactNode } from 'react';
import { jsx, jsxs } from 'react/jsx-runtime';
import { loggableError } from '@/ui/foundation/errorMessage';
import { isSameList } from '@/ui/foundation/isSameList';
import { limitDiagrams } from './mermaid/claim';
import { listStyle } from './pipeline';
import type { TreeBlock } from './treeBlocks';
import { advanceRevealed, createWordFadeQueue, rehypeWordFade, resetQueue, WORD_FADE_DURATION_MS } from './wordFade';

interface Rendered {
  rendered: ReactNode;
  words: number;
  /** The number of diagrams in the part. */
  diagrams?: number;
  /** When the part can be rendered without word spans (epoch milliseconds); 0 once it has been. */
  fadesUntil: number;
}

interface RenderedPart extends Rendered {
  node: Element;
}

interface RenderedBlock extends Rendered {
  block: TreeBlock;
  /** The block's frame as it was rendered. */
  frame: Element[];
  parts: RenderedPart[];
  runs: Run[];
  /** The header of a table. */
  header?: RenderedPart;
}

/** Parts are rendered in groups of this size, so that React doesn't have to compare all parts of a long document. */
const PARTS_PER_RUN = 16;

interface Run {
  parts: readonly Rendered[];
  rendered: ReactNode;
}

/** With `boxed`, each group has its own element, so that the browser can skip it too. */
function toRuns(all: readonly Rendered[], before: readonly Run[] | undefined, boxed: boolean): Run[] {
  return Array.from({ length: Math.ceil(all.length / PARTS_PER_RUN) }, (_, key) => {
    const parts = all.slice(key * PARTS_PER_RUN, (key + 1) * PARTS_PER_RUN);
    const known = before?.[key];
    if (known && isSameList(parts, known.parts)) return known;
    const children = parts.map(({ rendered }, index) => createElement(Fragment, { key: index }, rendered));
    const rendered = boxed
      ? createElement('div', { key, className: 'markdown-run' }, children)
      : createElement(Fragment, { key }, children);
    return { parts, rendered };
  });
}

/** The frame of a growing list was built when the list was shorter. */
const withRoomForNumbers = (element: Element, items: readonly Element[]): Element =>
  element.tagName === 'ol'
    ? { ...element, properties: { ...element.properties, style: listStyle(element, items) } }
    : element;

const asRoot = (node: Element): Root => ({ type: 'root', children: [node] });

const isSameTag = (a: Element, b: Element): boolean =>
  a.tagName === b.tagName && JSON.stringify(a.properties) === JSON.stringify(b.properties);

/** Whether two trees look the same. Their positions in the source don't matter. */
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

const FRAME_MS = 16;
/** Shorter text is always quick. If it takes long, the browser was busy with something else. */
const LONG_CHARS = 3000;

interface Tree {
  update(source: string, growing: boolean): TreeBlock[];
  /** False while the tree is read in steps, one with each update. */
  readonly isComplete?: boolean;
}

export class MarkdownView {
  #source: string | undefined;
  #fading = false;
  #blocks: RenderedBlock[] = [];
  #runs: Run[] = [];
  #rendered: ReactNode[] = [];
  /** Source that could not be rendered. Longer source that starts with it isn't tried either. */
  #unrenderable: string | undefined;
  /** The number of diagrams before the part that is rendered next. */
  #diagrams = 0;
  readonly #queue = createWordFadeQueue();
  /** When the last update of a long text started, until the result is in the page. */
  #startedAt: number | undefined;
  /** Streaming text isn't rendered again before this time. */
  #waitsUntil = 0;
  #isWaiting = false;

  constructor(
    private readonly tree: Tree,
    private readonly components: Components,
  ) {}

  /** Whether the next render of the same source would show more of it. */
  get isPartial(): boolean {
    return (this.#isWaiting || this.tree.isComplete === false) && this.#unrenderable === undefined;
  }

  /**
   * Returns the rendered blocks, or undefined if the parser fails, because a single message must not break the window.
   * `fading` says that the text is still streaming and that its new words fade in.
   */
  render(source: string, fading: boolean): ReactNode[] | undefined {
    if (this.#unrenderable !== undefined && source.startsWith(this.#unrenderable)) return undefined;
    try {
      return this.#renderAll(source, fading);
    } catch (error) {
      console.warn('[markdown] shown as plain text:', loggableError(error));
      this.#unrenderable = source;
      return undefined;
    }
  }

  /**
   * Call this when the last render is in the page. While text streams, each update parses and renders its whole last block
   * again. If the block is so long that this takes longer than a frame, the next update waits twice as long, so that the
   * window still responds.
   */
  notifyShown(): void {
    if (this.#startedAt === undefined) return;
    const duration = performance.now() - this.#startedAt;
    if (duration > FRAME_MS) this.#waitsUntil = this.#startedAt + 3 * duration;
    this.#startedAt = undefined;
  }

  #renderAll(source: string, fading: boolean): ReactNode[] {
    if (source === this.#source && fading === this.#fading && !this.isPartial) return this.#rendered;
    const startedAt = performance.now();
    this.#isWaiting = fading && this.#fading && startedAt < this.#waitsUntil;
    if (this.#isWaiting) return this.#rendered;
    this.#startedAt = source.length > LONG_CHARS ? startedAt : undefined;
    const switchedOn = fading && !this.#fading;
    const now = Date.now();
    if (switchedOn) resetQueue(this.#queue);
    else if (fading) advanceRevealed(this.#queue, now);
    this.#source = source;
    this.#fading = fading;

    this.#queue.total = 0;
    this.#diagrams = 0;
    // Words are only counted while the text fades in, so blocks from before the fade can't be reused.
    const known = switchedOn ? [] : this.#blocks;
    this.#blocks = this.tree.update(source, fading).map((block, index) => this.#renderBlock(block, known[index], now));
    // Until this much of the new source has been parsed, keep the rest of the previous one, and with it the scroll
    // position.
    if (this.isPartial && !fading) this.#blocks = this.#blocks.concat(known.slice(this.#blocks.length));
    if (switchedOn) this.#queue.revealed = this.#queue.total;
    this.#runs = toRuns(this.#blocks, this.#runs, true);
    this.#rendered = this.#runs.map(({ rendered }) => rendered);
    return this.#rendered;
  }

  #renderBlock(block: TreeBlock, known: RenderedBlock | undefined, now: number): RenderedBlock {
    if (known?.block === block && known.fadesUntil === 0) return this.#reuse(known);
    const firstWord = this.#queue.total;
    const firstDiagram = this.#diagrams;
    // Only the frame of a table has content: the table's header.
    const content = block.frame[0]?.children[0] as Element | undefined;
    const header = content && this.#renderPart(content, block.finalParts > 0, known?.header, now);
    const parts = block.parts.map((node, index) =>
      this.#renderPart(node, index < block.finalParts, known?.parts[index], now),
    );
    const frame = block.frame.map((element) => withRoomForNumbers(element, block.parts));
    const isSame =
      known && known.header === header && isSameList(parts, known.parts) && isSameNodes(frame, known.frame);
    if (isSame) return Object.assign(known, { block });
    const runs = toRuns(parts, known?.runs, false);
    return {
      block,
      frame,
      parts,
      runs,
      header,
      rendered: this.#assemble(frame, runs, header),
      words: this.#queue.total - firstWord,
      diagrams: this.#diagrams - firstDiagram,
      fadesUntil: parts.reduce((latest, part) => Math.max(latest, part.fadesUntil), header?.fadesUntil ?? 0),
    };
  }

  #renderPart(node: Element, isFinal: boolean, known: RenderedPart | undefined, now: number): RenderedPart {
    if (known?.node === node && known.fadesUntil === 0) return this.#reuse(known);
    const diagrams = limitDiagrams(node, this.#diagrams);
    this.#diagrams += diagrams;
    return Object.assign(this.#renderChanged(node, isFinal, known, now), { diagrams });
  }

  /** Counts the words and diagrams of something that hasn't changed. */
  #reuse<T extends Rendered>(known: T): T {
    this.#queue.total += known.words;
    this.#diagrams += known.diagrams ?? 0;
    return known;
  }

  #renderChanged(node: Element, isFinal: boolean, known: RenderedPart | undefined, now: number): RenderedPart {
    if (this.#fading) return this.#renderFading(node, isFinal, known, now);
    if (known?.fadesUntil === 0 && isSameNode(known.node, node)) return Object.assign(known, { node });
    return { node, rendered: this.#toReact(asRoot(node)), words: 0, fadesUntil: 0 };
  }

  #renderFading(node: Element, isFinal: boolean, known: RenderedPart | undefined, now: number): RenderedPart {
    const queue = this.#queue;
    if (known?.node === node) {
      queue.total += known.words;
      return known.fadesUntil > now ? known : { ...known, rendered: this.#toReact(asRoot(node)), fadesUntil: 0 };
    }
    queue.first = queue.total;
    const tree = asRoot(node);
    rehypeWordFade(queue)(tree);
    const words = queue.total - queue.first;
    const isRevealed = queue.total <= queue.revealed;
    // Final text needs no word spans after its fades. In a long reply there would be too many of them.
    if (words === 0 || (isRevealed && (isFinal || known?.fadesUntil === 0))) {
      return { node, rendered: this.#toReact(asRoot(node)), words, fadesUntil: 0 };
    }
    const lastStart = isRevealed ? now : Math.max(now, queue.surfaceAt[queue.total - 1] ?? now);
    return { node, rendered: this.#toReact(tree), words, fadesUntil: lastStart + WORD_FADE_DURATION_MS };
  }

  #toReact(node: Nodes): ReactElement {
    const { components } = this;
    return toJsxRuntime(node, { Fragment, jsx, jsxs, components, ignoreInvalidStyle: true, passNode: true });
  }

  /** Puts the parts into the block's frame, the innermost element first. */
  #assemble(frame: readonly Element[], runs: readonly Run[], header: RenderedPart | undefined): ReactNode {
    const children = runs.map(({ rendered }) => rendered);
    return frame.reduceRight<ReactNode>((inner, element) => {
      const outer = this.#toReact({ ...element, children: [] });
      return header && element === frame[0]
        ? cloneElement(outer, undefined, header.rendered, inner)
        : cloneElement(outer, undefined, inner);
    }, children);
  }
}

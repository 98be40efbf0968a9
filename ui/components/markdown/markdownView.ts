// Renders one Markdown document. Everything that has not changed since the last render keeps its elements, so that
// React skips it. New words fade in while the text is streaming.
import type { Element, Nodes, Root } from 'hast';
import { toJsxRuntime, type Components } from 'hast-util-to-jsx-runtime';
import { cloneElement, createElement, Fragment, type ReactElement, type ReactNode } from 'react';
import { jsx, jsxs } from 'react/jsx-runtime';
import { loggableError } from '@/ui/foundation/errorMessage';
import { isSameList } from '@/ui/foundation/isSameList';
import { limitDiagrams } from './mermaid/claim';
import type { Part, TreeBlock } from './treeBlocks';
import {
  advanceRevealed,
  createWordFadeQueue,
  rehypeWordFade,
  resetQueue,
  withFadingBackground,
  WORD_FADE_DURATION_MS,
} from './wordFade';

interface RenderedPart {
  node: Part;
  rendered: ReactNode;
  words: number;
  /** The number of diagrams in the part. */
  diagrams?: number;
  /** When the part can be rendered without word spans (epoch milliseconds); 0 once it has been. */
  fadesUntil: number;
  /** For a block: its frame as it was rendered, the parts in the frame, and for a table its header. */
  inside?: { frame: Element[]; parts: RenderedPart[]; runs: Run[]; header?: RenderedPart };
}

/** Parts are rendered in groups of this size, so that React doesn't have to compare all parts of a long document. */
const PARTS_PER_RUN = 16;

interface Run {
  parts: RenderedPart[];
  rendered: ReactNode;
}

/** With `boxed`, each group has its own element, so that the browser can skip it too. */
function toRuns(all: readonly RenderedPart[], before: readonly Run[] | undefined, boxed: boolean): Run[] {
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

/** Tells the style sheet how many digits the last number of a list has, if they need more than the usual space. */
function withRoomForNumbers(element: Element, items: number): Element {
  if (element.tagName !== 'ol') return element;
  const { length } = String(Number(element.properties.start ?? 1) + items - 1);
  return length > 2 ? { ...element, properties: { ...element.properties, style: `--digits: ${length}` } } : element;
}

const asRoot = (node: Element | Root): Root => ({
  type: 'root',
  children: node.type === 'root' ? node.children : [node],
});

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

interface Tree {
  update(source: string, growing: boolean): TreeBlock[];
  /** False while the tree is read in steps, one with each update. */
  readonly isComplete?: boolean;
}

export class MarkdownView {
  #source: string | undefined;
  #fading = false;
  #blocks: RenderedPart[] = [];
  #runs: Run[] = [];
  #rendered: ReactNode[] = [];
  /** Source that could not be rendered. Longer source that starts with it isn't tried either. */
  #unrenderable: string | undefined;
  /** The number of diagrams before the part that is rendered next. */
  #diagrams = 0;
  readonly #queue = createWordFadeQueue();

  constructor(
    private readonly tree: Tree,
    private readonly components: Components,
  ) {}

  /** Whether the next render of the same source would show more of it. */
  get isPartial(): boolean {
    return this.tree.isComplete === false && this.#unrenderable === undefined;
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

  #renderAll(source: string, fading: boolean): ReactNode[] {
    if (source === this.#source && fading === this.#fading && !this.isPartial) return this.#rendered;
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
    this.#blocks = this.tree
      .update(source, fading)
      .map((block, index) => this.#renderPart(block, false, known[index], now));
    // Until this much of the new source has been parsed, keep the rest of the previous one, and with it the scroll
    // position.
    if (this.isPartial && !fading) this.#blocks = this.#blocks.concat(known.slice(this.#blocks.length));
    if (switchedOn) this.#queue.revealed = this.#queue.total;
    this.#runs = toRuns(this.#blocks, this.#runs, true);
    this.#rendered = this.#runs.map(({ rendered }) => rendered);
    return this.#rendered;
  }

  #renderPart(node: Part, isFinal: boolean, known: RenderedPart | undefined, now: number): RenderedPart {
    if (known?.node === node && known.fadesUntil === 0) {
      this.#queue.total += known.words;
      this.#diagrams += known.diagrams ?? 0;
      return known;
    }
    const before = this.#diagrams;
    if (node.type !== 'block') this.#diagrams += limitDiagrams(node, before);
    const part = this.#renderChanged(node, isFinal, known, now);
    part.diagrams = this.#diagrams - before;
    return part;
  }

  #renderChanged(node: Part, isFinal: boolean, known: RenderedPart | undefined, now: number): RenderedPart {
    if (node.type === 'block') return this.#renderBlock(node, isFinal, known, now);
    if (this.#fading) return this.#renderFading(node, isFinal, known, now);
    if (known?.fadesUntil === 0 && known.node.type !== 'block' && isSameNode(known.node, node)) {
      return Object.assign(known, { node });
    }
    return { node, rendered: this.#toReact(asRoot(node)), words: 0, fadesUntil: 0 };
  }

  #renderBlock(block: TreeBlock, isFinal: boolean, known: RenderedPart | undefined, now: number): RenderedPart {
    const queue = this.#queue;
    const before = known?.inside;
    const firstWord = queue.total;
    // Only the frame of a table has content: the table's header.
    const content = block.frame[0]?.children[0] as Element | undefined;
    const header = content && this.#renderPart(content, isFinal || block.finalParts > 0, before?.header, now);
    const parts = block.parts.map((node, index) =>
      this.#renderPart(node, isFinal || index < block.finalParts, before?.parts[index], now),
    );
    const fadesUntil = parts.reduce((latest, part) => Math.max(latest, part.fadesUntil), header?.fadesUntil ?? 0);
    const frame = block.frame.map((element) =>
      fadesUntil > 0 && element.tagName === 'li'
        ? withFadingBackground(queue, element, firstWord)
        : withRoomForNumbers(element, parts.length),
    );
    const isSame =
      before && before.header === header && isSameList(parts, before.parts) && isSameNodes(frame, before.frame);
    if (isSame) return Object.assign(known, { node: block });
    const runs = toRuns(parts, before?.runs, frame[0]?.tagName === 'blockquote');
    const rendered = this.#assemble(frame, runs, header);
    const inside = { frame, parts, runs, header };
    return { node: block, rendered, words: queue.total - firstWord, fadesUntil, inside };
  }

  #renderFading(node: Element | Root, isFinal: boolean, known: RenderedPart | undefined, now: number): RenderedPart {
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

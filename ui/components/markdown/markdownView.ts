// Renders one Markdown text. Everything that has not changed since the last render keeps its elements, so that React
// skips it. New words fade in while the text grows.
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

interface DrawnPart {
  node: Part;
  drawn: ReactNode;
  words: number;
  /** The number of diagrams in the part. */
  diagrams?: number;
  /** When the part can be drawn without word spans (epoch milliseconds); 0 once it has been. */
  fadesUntil: number;
  /** For a block: its frame as it was drawn, and the parts in the frame. */
  inside?: { frame: Element[]; parts: DrawnPart[]; runs: Run[] };
}

/** Parts are drawn in groups of this size, so that React doesn't have to compare all parts of a long text. */
const PARTS_PER_RUN = 16;

interface Run {
  parts: DrawnPart[];
  drawn: ReactNode;
}

/** With `boxed`, each group has its own element, so that the browser can skip it too. */
function toRuns(all: readonly DrawnPart[], before: readonly Run[] | undefined, boxed: boolean): Run[] {
  return Array.from({ length: Math.ceil(all.length / PARTS_PER_RUN) }, (_, key) => {
    const parts = all.slice(key * PARTS_PER_RUN, (key + 1) * PARTS_PER_RUN);
    const known = before?.[key];
    if (known && isSameList(parts, known.parts)) return known;
    const children = parts.map(({ drawn }, index) => createElement(Fragment, { key: index }, drawn));
    const drawn = boxed
      ? createElement('div', { key, className: 'markdown-run' }, children)
      : createElement(Fragment, { key }, children);
    return { parts, drawn };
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
  #blocks: DrawnPart[] = [];
  #runs: Run[] = [];
  #drawn: ReactNode[] = [];
  /** A text that could not be drawn. A longer text that starts with it isn't tried either. */
  #undrawable: string | undefined;
  /** The number of diagrams before the part that is drawn next. */
  #diagrams = 0;
  readonly #queue = createWordFadeQueue();

  constructor(
    private readonly tree: Tree,
    private readonly components: Components,
  ) {}

  /** Whether drawing the same text again would add to it. */
  get isPartial(): boolean {
    return this.tree.isComplete === false && this.#undrawable === undefined;
  }

  /**
   * Returns the rendered blocks, or undefined if the parser fails, because a single message must not break the window.
   * `fading` says that the text is still growing and that its new words fade in.
   */
  draw(source: string, fading: boolean): ReactNode[] | undefined {
    if (this.#undrawable !== undefined && source.startsWith(this.#undrawable)) return undefined;
    try {
      return this.#drawAll(source, fading);
    } catch (error) {
      console.warn('[markdown] shown as plain text:', loggableError(error));
      this.#undrawable = source;
      return undefined;
    }
  }

  #drawAll(source: string, fading: boolean): ReactNode[] {
    if (source === this.#source && fading === this.#fading && !this.isPartial) return this.#drawn;
    const switchedOn = fading && !this.#fading;
    const now = Date.now();
    if (switchedOn) resetQueue(this.#queue);
    else if (fading) advanceRevealed(this.#queue, now);
    this.#source = source;
    this.#fading = fading;

    this.#queue.total = 0;
    this.#diagrams = 0;
    // Words are only counted while the text fades in.
    const known = switchedOn ? [] : this.#blocks;
    this.#blocks = this.tree
      .update(source, fading)
      .map((block, index) => this.#drawPart(block, false, known[index], now));
    // Until this much of a new text has been read, the rest of the previous text stays, and with it the scroll
    // position.
    if (this.isPartial) this.#blocks = this.#blocks.concat(known.slice(this.#blocks.length));
    if (switchedOn) this.#queue.revealed = this.#queue.total;
    this.#runs = toRuns(this.#blocks, this.#runs, true);
    this.#drawn = this.#runs.map(({ drawn }) => drawn);
    return this.#drawn;
  }

  #drawPart(node: Part, isFinal: boolean, known: DrawnPart | undefined, now: number): DrawnPart {
    if (known?.node === node && known.fadesUntil === 0) {
      this.#queue.total += known.words;
      this.#diagrams += known.diagrams ?? 0;
      return known;
    }
    const before = this.#diagrams;
    if (node.type !== 'block') this.#diagrams += limitDiagrams(node, before);
    const part = this.#drawChanged(node, isFinal, known, now);
    part.diagrams = this.#diagrams - before;
    return part;
  }

  #drawChanged(node: Part, isFinal: boolean, known: DrawnPart | undefined, now: number): DrawnPart {
    if (node.type === 'block') return this.#drawBlock(node, isFinal, known, now);
    if (this.#fading) return this.#drawFading(node, isFinal, known, now);
    if (known?.fadesUntil === 0 && known.node.type !== 'block' && isSameNode(known.node, node)) {
      return Object.assign(known, { node });
    }
    return { node, drawn: this.#toReact(asRoot(node)), words: 0, fadesUntil: 0 };
  }

  #drawBlock(block: TreeBlock, isFinal: boolean, known: DrawnPart | undefined, now: number): DrawnPart {
    const queue = this.#queue;
    const before = known?.inside;
    const firstWord = queue.total;
    const parts = block.parts.map((node, index) =>
      this.#drawPart(node, isFinal || index < block.finalParts, before?.parts[index], now),
    );
    const fadesUntil = parts.reduce((latest, part) => Math.max(latest, part.fadesUntil), 0);
    const frame = block.frame.map((element) =>
      fadesUntil > 0 && element.tagName === 'li'
        ? withFadingBackground(queue, element, firstWord)
        : withRoomForNumbers(element, parts.length),
    );
    const isSame = before && isSameList(parts, before.parts) && isSameNodes(frame, before.frame);
    if (isSame) return Object.assign(known, { node: block });
    const runs = toRuns(parts, before?.runs, frame[0]?.tagName === 'blockquote');
    const drawn = this.#assemble(frame, runs);
    return { node: block, drawn, words: queue.total - firstWord, fadesUntil, inside: { frame, parts, runs } };
  }

  #drawFading(node: Element | Root, isFinal: boolean, known: DrawnPart | undefined, now: number): DrawnPart {
    const queue = this.#queue;
    if (known?.node === node) {
      queue.total += known.words;
      return known.fadesUntil > now ? known : { ...known, drawn: this.#toReact(asRoot(node)), fadesUntil: 0 };
    }
    queue.first = queue.total;
    const tree = asRoot(node);
    rehypeWordFade(queue)(tree);
    const words = queue.total - queue.first;
    const isRevealed = queue.total <= queue.revealed;
    // Final text needs no word spans after its fades. In a long reply there would be too many of them.
    if (words === 0 || (isRevealed && (isFinal || known?.fadesUntil === 0))) {
      return { node, drawn: this.#toReact(asRoot(node)), words, fadesUntil: 0 };
    }
    const lastStart = isRevealed ? now : Math.max(now, queue.surfaceAt[queue.total - 1] ?? now);
    return { node, drawn: this.#toReact(tree), words, fadesUntil: lastStart + WORD_FADE_DURATION_MS };
  }

  #toReact(node: Nodes): ReactElement {
    const { components } = this;
    return toJsxRuntime(node, { Fragment, jsx, jsxs, components, ignoreInvalidStyle: true, passNode: true });
  }

  /** Puts the parts into the block's frame, the innermost element first. */
  #assemble(frame: readonly Element[], runs: readonly Run[]): ReactNode {
    const children = runs.map(({ drawn }) => drawn);
    return frame.reduceRight<ReactNode>((inner, element) => {
      const outer = this.#toReact(element) as ReactElement<{ children?: ReactNode }>;
      const own = outer.props.children;
      return own === undefined ? cloneElement(outer, undefined, inner) : cloneElement(outer, undefined, own, inner);
    }, children);
  }
}

// Fades in the words of a streaming reply one after another. The schedule is in a queue outside the text, so that
// rendering the text again doesn't restart a fade. The style sheet defines the animation.
import type { Element, ElementContent, Root } from 'hast';
import { CODE_RUN_CLASS } from './treeBlocks';

export const WORD_FADE_DURATION_MS = 350;
const WORD_FADE_STEP_MS = 40;
/** No word waits longer than this for its turn, however many arrive together. */
const STAGGER_WINDOW_MS = 280;
/**
 * If more words than this arrive together, single words can't be noticed, and thousands of running fades would freeze
 * the page.
 */
const MAX_FADING_WORDS = 300;
/** The start time of a word that doesn't fade. */
const WITHOUT_FADE = -Infinity;
const FADE_CLASS = 'animate-word-fade-in';
const FADE_DONE_CLASS = 'animate-word-fade-done';
/** The marker of a list item and the background of code fade in together with their first word. */
const BACKGROUND_FADE_CLASS = 'animate-ground-fade-in';
const HAVE_BACKGROUND: readonly string[] = ['li', 'code'];

export interface WordFadeQueue {
  /** The number of the first word in the next tree. Only the end of long text is transformed. */
  first: number;
  /** Words with a lower number are shown without a fade. */
  revealed: number;
  /** The number of words in the text up to the end of the last transformed tree. */
  total: number;
  /** When each word's fade starts (epoch milliseconds), by word number. */
  surfaceAt: number[];
  /** When each scheduled word was first rendered in its current place, by word number. */
  shownAt: number[];
  nextSurfaceAt: number;
  /** The elements around each scheduled word, by word number. */
  tags: string[];
}

export const createWordFadeQueue = (): WordFadeQueue => ({
  first: 0,
  revealed: 0,
  total: 0,
  surfaceAt: [],
  shownAt: [],
  nextSurfaceAt: 0,
  tags: [],
});

/** Called when fading is switched on. The words that are already visible never fade. */
export function resetQueue(queue: WordFadeQueue): void {
  Object.assign(queue, createWordFadeQueue(), { revealed: Number.MAX_SAFE_INTEGER });
}

/** Marks the leading words whose fade is over as revealed. */
export function advanceRevealed(queue: WordFadeQueue, now: number): void {
  for (; queue.revealed < queue.total; queue.revealed += 1) {
    const start = queue.surfaceAt[queue.revealed];
    if (start === undefined || start + WORD_FADE_DURATION_MS > now) return;
  }
}

function joinQueue(queue: WordFadeQueue, word: number, chain: string, now: number): number {
  if (word - queue.revealed >= MAX_FADING_WORDS) return (queue.surfaceAt[word] = WITHOUT_FADE);
  const start = Math.min(Math.max(now, queue.nextSurfaceAt), now + STAGGER_WINDOW_MS);
  queue.surfaceAt[word] = start;
  queue.shownAt[word] = now;
  queue.tags[word] = chain;
  queue.nextSurfaceAt = Math.max(start + WORD_FADE_STEP_MS, queue.nextSurfaceAt);
  return start;
}

/**
 * If a word has moved into other markup (its `**` was closed), its fade starts no later than that of the word before
 * it.
 */
function promoteIfChainChanged(queue: WordFadeQueue, word: number, chain: string, start: number, now: number): number {
  if (queue.tags[word] === chain) return start;
  queue.tags[word] = chain;
  queue.shownAt[word] = now;
  return (queue.surfaceAt[word] = Math.min(start, queue.surfaceAt[word - 1] ?? start));
}

function renderWord(queue: WordFadeQueue, word: number, text: string, chain: string, now: number): ElementContent {
  const plain: ElementContent = { type: 'text', value: text };
  const children = [plain];
  const known = queue.surfaceAt[word];
  if (known === WITHOUT_FADE) return plain;
  if (word < queue.revealed) {
    return { type: 'element', tagName: 'span', properties: { className: [FADE_DONE_CLASS] }, children };
  }
  const start =
    known === undefined ? joinQueue(queue, word, chain, now) : promoteIfChainChanged(queue, word, chain, known, now);
  if (start === WITHOUT_FADE) return plain;
  return {
    type: 'element',
    tagName: 'span',
    properties: { className: [FADE_CLASS], style: delayOf(queue, word) },
    children,
  };
}

/**
 * The delay counts from the moment when the element was added to the page. A new delay would make the running animation
 * of an existing element jump ahead, so the delay stays the same as long as the word stays in its place.
 */
const delayOf = ({ surfaceAt, shownAt }: WordFadeQueue, word: number): string =>
  `animation-delay: ${surfaceAt[word]! - shownAt[word]!}ms`;

function withFadingBackground(queue: WordFadeQueue, element: Element, firstWord: number): Element {
  const isFading = firstWord >= queue.revealed && queue.shownAt[firstWord] !== undefined;
  if (!isFading || !HAVE_BACKGROUND.includes(element.tagName)) return element;
  const className = [element.properties.className ?? []].flat().concat(BACKGROUND_FADE_CLASS) as string[];
  return { ...element, properties: { ...element.properties, className, style: delayOf(queue, firstWord) } };
}

/** Whether the element is code in a block. The tree may contain only a run of its lines. */
const isCodeBlock = ({ tagName, properties }: Element): boolean =>
  tagName === 'pre' || (Array.isArray(properties.className) && properties.className.includes(CODE_RUN_CLASS));

/** Joins adjacent text nodes. */
function joinTexts(nodes: readonly ElementContent[]): ElementContent[] {
  const joined: ElementContent[] = [];
  for (const node of nodes) {
    const last = joined.at(-1);
    if (node.type === 'text' && last?.type === 'text') last.value += node.value;
    else joined.push(node.type === 'text' ? { ...node } : node);
  }
  return joined;
}

/** Puts each word outside code blocks into a span. The nodes below the root are replaced, never modified. */
export function rehypeWordFade(queue: WordFadeQueue = createWordFadeQueue()) {
  return (tree: Root): void => {
    const now = Date.now();
    let word = queue.first;

    const renderAll = (nodes: readonly ElementContent[], chain: string): ElementContent[] =>
      nodes.flatMap((child): ElementContent[] => {
        if (child.type === 'element') return [walk(child, `${chain}>${child.tagName}`)];
        if (child.type !== 'text') return [child];
        return joinTexts(
          (child.value.match(/\s+|\S+/g) ?? []).map((run) =>
            /\s/.test(run) ? { type: 'text', value: run } : renderWord(queue, word++, run, chain, now),
          ),
        );
      });

    const walk = (element: Element, chain: string): Element => {
      if (isCodeBlock(element) || element.children.length === 0) return element;
      const first = word;
      return withFadingBackground(queue, { ...element, children: renderAll(element.children, chain) }, first);
    };

    tree.children = renderAll(tree.children as ElementContent[], '');
    queue.total = word;
  };
}

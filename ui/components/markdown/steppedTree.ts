// Builds the HTML tree of text as long as a book, in steps between which the page can respond. After the last step, the
// result is the same as if the whole text had been parsed in one go.
import type { Pipeline } from './pipeline';
import { GrowingTree } from './growingTree';
import type { SharedDefinitions } from './sharedDefinitions';
import { blockOf, type TreeBlock } from './treeBlocks';

/** A step takes a few hundredths of a second. */
const STEP_CHARS = 4000;
/**
 * An item can't be read in steps, and the time that nested lists take grows with the square of their length. This many
 * characters take half a second.
 */
const MAX_ITEM_CHARS = 100_000;
const ITEM = /^\s*(?:[-+*]|\d{1,9}[.)])[ \t]/;

/**
 * Returns the next offset where a list item or, after a blank line, a block begins. Boundaries inside a quote or an item
 * don't count, because each step would read all of it again.
 */
function nextBoundary(source: string, offset: number): number {
  const boundary = /\n(?=[ \t]*\r?\n\S|[-+*][ \t]|\d{1,9}[.)][ \t])/g;
  boundary.lastIndex = offset;
  return boundary.test(source) ? boundary.lastIndex : source.length;
}

function stepEnd(source: string, start: number): number {
  let end = nextBoundary(source, start);
  // Include the text after a long block, because it shows the parser that the block has ended. Otherwise the next step
  // would read the whole block again.
  if (end > start + STEP_CHARS) return nextBoundary(source, end);
  for (let next = end; next <= start + STEP_CHARS; next = nextBoundary(source, next)) {
    end = next;
    if (end === source.length) break;
  }
  return end;
}

export class SteppedTree {
  /** Whether the last returned blocks cover the whole text. */
  isComplete = true;
  #source: string | undefined;
  #steps: Iterator<TreeBlock[], TreeBlock[]> | undefined;
  #blocks: TreeBlock[] = [];

  constructor(
    private readonly pipeline: Pipeline,
    private readonly definitions: SharedDefinitions,
    private readonly whole: ReadonlySet<string>,
  ) {}

  /** Runs the next step. */
  update(source: string): TreeBlock[] {
    if (source !== this.#source) {
      this.#source = source;
      this.#steps = this.#read(source);
      this.isComplete = false;
    }
    if (this.isComplete || !this.#steps) return this.#blocks;
    const { value, done } = this.#steps.next();
    this.isComplete = done === true;
    return (this.#blocks = value);
  }

  *#read(source: string): Generator<TreeBlock[], TreeBlock[]> {
    const { definitions, pipeline } = this;
    if (source.length <= STEP_CHARS) {
      definitions.forget();
      return new GrowingTree(pipeline, this.whole).update(source, false);
    }
    definitions.guess(source, (lines) => pipeline.parse(lines));
    for (;;) {
      definitions.startReading();
      const tree = new GrowingTree(pipeline, this.whole);
      let blocks: TreeBlock[] = [];
      for (let end = 0; end < source.length;) {
        const start = end;
        end = stepEnd(source, start);
        if (end - start > MAX_ITEM_CHARS && ITEM.test(source.slice(start, end)))
          throw new RangeError('A list item is too long.');
        blocks = tree.update(source.slice(0, end), true);
        if (end < source.length) yield blocks;
      }
      if (definitions.endReading()) return [...blocks, ...this.#footnotes()];
      yield blocks;
    }
  }

  #footnotes(): TreeBlock[] {
    const { children } = this.pipeline.toHtml(this.definitions.references(), '');
    return children.flatMap((node) =>
      node.type === 'element' && node.tagName === 'section' ? [blockOf([], [node])] : [],
    );
  }
}

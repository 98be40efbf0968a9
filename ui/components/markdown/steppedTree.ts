// Builds the HTML tree of text as long as a book, in steps between which the page can respond. After the last step, the
// result is the same as if the whole text had been parsed in one go.
import type { Pipeline } from './pipeline';
import { GrowingTree } from './growingTree';
import type { SharedDefinitions } from './sharedDefinitions';
import { nextLine } from './sourceBlocks';
import { blockOf, type TreeBlock } from './treeBlocks';

/** A step takes a few hundredths of a second, unless it contains a long block. */
const STEP_CHARS = 4000;
/**
 * A list item or quote can't be parsed in steps, and the time for the lists in it grows with the square of their number.
 * Within these limits, it takes about a second.
 */
const MAX_LIST_CHARS = 200_000;
const MAX_NESTED_LISTS = 700;

const ITEM = /^\s*(?:[-+*]|\d{1,9}[.)])\s/;
/** What is before each item's bullet or number, also in quotes. */
const ITEM_INDENTS = /^[ \t>]*(?=(?:[-+*]|\d{1,9}[.)])\s)/gm;
/**
 * The first or last line of a code block, also in list items and quotes. The lookahead makes sure that a long line of
 * tildes isn't searched again from each of them.
 */
const FENCE = /^[\s>*+\-\d.)]*(`{3,}|~{3,}(?!~))([^`]*)$/;

function containsLongList(text: string): boolean {
  const items = [...text.matchAll(ITEM_INDENTS)];
  const nestedLists = items.filter(
    ([indent], index) => index > 0 && indent.length > items[index - 1]![0].length,
  ).length;
  return nestedLists > MAX_NESTED_LISTS || text.length - (items[0]?.index ?? text.length) > MAX_LIST_CHARS;
}

/**
 * Yields the offsets where a step can end: in code after each line, and elsewhere after the first line of each block or
 * list item, because this line shows the parser that the previous one has ended.
 */
function* stepEnds(source: string): Generator<number> {
  /** The marks that have opened the current code block. */
  let openFence = '';
  let followsBlank = true;
  /** Lines with at least this indentation are inside the current list item. */
  let innerIndent = 4;
  for (let start = 0, end = 0; (end = nextLine(source, start)) > 0; start = end) {
    const line = source.slice(start, end).replace('\t', '    ');
    const [, fence = '', info = ''] = FENCE.exec(line) ?? [];
    if (!openFence) openFence = fence;
    else if (fence.startsWith(openFence) && info.trim() === '') openFence = '';
    const indent = line.search(/\S/);
    const isBlank = indent < 0;
    const isItem = ITEM.test(line);
    const isFirstLine = !isBlank && indent < innerIndent && (followsBlank || isItem);
    if (isFirstLine) innerIndent = isItem ? indent + 2 : 4;
    if (isFirstLine || openFence) yield end;
    followsBlank = isBlank;
  }
  yield source.length;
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
      const readTo = (end: number): TreeBlock[] => {
        if (containsLongList(source.slice(tree.tailStart, end))) throw new RangeError('A list is too long.');
        return tree.update(source.slice(0, end), true);
      };
      let start = 0;
      let end = 0;
      for (const next of stepEnds(source)) {
        // A block that continues after a step is parsed again in the next one, so the steps become longer with it.
        if (end > start && next > start + Math.max(STEP_CHARS, start - tree.tailStart)) {
          yield readTo(end);
          start = end;
        }
        end = next;
      }
      const blocks = readTo(source.length);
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

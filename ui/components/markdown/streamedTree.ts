// Builds the HTML tree of Markdown that may still be streaming. A new link definition or footnote also applies to the
// text before it, so the blocks that refer to it are then parsed again.
import { GrowingTree } from './growingTree';
import type { Pipeline } from './pipeline';
import type { SharedDefinitions } from './sharedDefinitions';
import type { TreeBlock } from './treeBlocks';

/** After the "[" of a link definition: its label, its address, which may be in the line below, and its title. */
const LINK =
  /[^\]\n]{1,60}\](?::[ \t]*(?:\n[ \t]*)?(?:\S+(?:[ \t]+(?:(?:"[^"\n]*"?|'[^'\n]*'?|\([^)\n]*\)?)[ \t]*)?)?)?)?/;
const FOOTNOTE = /\^[^\]\n]{1,60}\]:[^\n]*/;
/**
 * An incomplete line that may become a definition. It isn't parsed yet, because the rest of the line can still make it
 * ordinary text or change the address. Only short labels count, so that long text in brackets appears as it arrives.
 */
const UNDECIDED_LINE = new RegExp(
  `(?:^|\\n)[ \\t>*+\\-\\d.)]*\\[(?:[^\\]\\n]{0,60}|${LINK.source}|${FOOTNOTE.source})$`,
);

function withoutUndecidedLine(source: string): string {
  const lastLine = source.lastIndexOf('\n') + 1;
  const start = source.lastIndexOf('\n', lastLine - 2) + 1;
  const undecided = UNDECIDED_LINE.exec(source.slice(start));
  return undecided ? source.slice(0, start + undecided.index + undecided[0].indexOf('[')) : source;
}

export class StreamedTree {
  /** False while the last line is held back. If the text pauses, the next update with the same source shows the line. */
  isComplete = true;
  readonly #tree: GrowingTree;
  #source = '';

  constructor(
    pipeline: Pipeline,
    private readonly definitions: SharedDefinitions,
    whole: ReadonlySet<string>,
  ) {
    this.#tree = new GrowingTree(pipeline, whole);
  }

  update(source: string, growing: boolean): TreeBlock[] {
    // Complete text is parsed as a whole, so all of its definitions are in it.
    if (!growing || !source.startsWith(this.#source)) this.definitions.forget();
    const hasPaused = source === this.#source;
    this.#source = source;
    const decided = growing && !hasPaused ? withoutUndecidedLine(source) : source;
    this.isComplete = decided === source;
    const blocks = this.#tree.update(decided, growing);
    if (!growing) return blocks;
    const labels = this.definitions.learn();
    return labels.size > 0 ? this.#tree.readAgain(labels) : blocks;
  }
}

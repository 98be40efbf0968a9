// Builds the HTML tree of Markdown that may still be streaming. A new link definition or footnote also applies to the
// text before it, so the blocks that refer to it are then parsed again.
import { GrowingTree } from './growingTree';
import type { Pipeline } from './pipeline';
import type { SharedDefinitions } from './sharedDefinitions';
import type { TreeBlock } from './treeBlocks';

/**
 * An incomplete line that may become a definition. It isn't parsed yet, because the rest of the line can still make it
 * ordinary text or change the address. Only short labels count, so that long text in brackets appears as it arrives.
 */
const UNDECIDED_LINE = /(?:^|\n)[ \t>*+\-\d.)]*\[(?:[^\]\n]{0,60}|[^\]\n]{1,60}\](?::(?:[ \t]*\n)?[^\n]*)?)$/;

function withoutUndecidedLine(source: string): string {
  // A definition's address may be in the line below its label.
  const lastLine = source.lastIndexOf('\n') + 1;
  const start = source.lastIndexOf('\n', lastLine - 2) + 1;
  const undecided = UNDECIDED_LINE.exec(source.slice(start));
  return undecided ? source.slice(0, start + undecided.index + undecided[0].indexOf('[')) : source;
}

export class StreamedTree {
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
    this.#source = source;
    if (!growing) return this.#tree.update(source, false);
    const blocks = this.#tree.update(withoutUndecidedLine(source), true);
    const labels = this.definitions.learn();
    return labels.size > 0 ? this.#tree.readAgain(labels) : blocks;
  }
}

// Builds the HTML tree of Markdown that may still be streaming. A link definition or footnote changes the text before
// it, so after each new one the text is parsed from its start again.
import { GrowingTree } from './growingTree';
import type { Pipeline } from './pipeline';
import type { SharedDefinitions } from './sharedDefinitions';
import type { TreeBlock } from './treeBlocks';

export class StreamedTree {
  #tree: GrowingTree;
  #source = '';
  /** The source has been searched for definitions up to this offset. */
  #searched = 0;

  constructor(
    private readonly pipeline: Pipeline,
    private readonly definitions: SharedDefinitions,
    private readonly whole: ReadonlySet<string>,
  ) {
    this.#tree = new GrowingTree(pipeline, whole);
  }

  update(source: string, growing: boolean): TreeBlock[] {
    // Complete text is parsed as a whole, so all of its definitions are in it.
    if (!growing || !source.startsWith(this.#source)) {
      this.definitions.forget();
      this.#searched = 0;
    }
    this.#source = source;
    if (growing) this.#findDefinitions();
    return this.#tree.update(source, growing);
  }

  #findDefinitions(): void {
    const end = this.#source.lastIndexOf('\n') + 1;
    if (end <= this.#searched) return;
    const isNew = this.definitions.mayOccurIn(this.#source.slice(this.#searched, end));
    this.#searched = end;
    if (!isNew) return;
    this.definitions.guess(this.#source.slice(0, end), (lines) => this.pipeline.parse(lines));
    this.#tree = new GrowingTree(this.pipeline, this.whole);
  }
}

// Extends the Markdown parser: it reports whether a fence is closed, and keeps the indentation of text that the user
// has typed.
import type { Root } from 'mdast';
import type { Data, Processor } from 'unified';

declare module 'mdast' {
  interface CodeData {
    /** Undefined for indented code. */
    fence?: 'open' | 'closed';
  }
}

export type Syntax = NonNullable<Data['micromarkExtensions']>[number];
type TreeBuilding = NonNullable<Data['fromMarkdownExtensions']>[number];

export const addSyntax = (processor: Processor, syntax: Syntax) =>
  (processor.data().micromarkExtensions ??= []).push(syntax);
const addTreeBuilding = (processor: Processor, building: TreeBuilding) =>
  (processor.data().fromMarkdownExtensions ??= []).push(building);

/** Only the parser knows what closes a fence inside quotes and lists, so it records that on each fenced block. */
export function remarkFenceState(this: Processor): void {
  addTreeBuilding(this, {
    enter: {
      codeFencedFenceSequence() {
        const code = this.stack.findLast((node) => node.type === 'code');
        if (code) code.data = { fence: code.data?.fence ? 'closed' : 'open' };
      },
    },
  });
}

/** Users paste code without a fence, so lines keep their indentation, and a `# comment` doesn't become a heading. */
export function remarkTyped(this: Processor) {
  addSyntax(this, { disable: { null: ['codeIndented', 'headingAtx'] } });
  addTreeBuilding(this, {
    exit: {
      linePrefix(token) {
        if (!this.stack.some((node) => node.type === 'paragraph')) return;
        this.enter({ type: 'text', value: this.sliceSerialize(token) }, token);
        this.exit(token);
      },
    },
  });
  return (tree: Root, source: { toString(): string }): void => {
    for (const node of tree.children) {
      const { offset = 0, column = 1 } = node.position?.start ?? {};
      if (node.type !== 'paragraph' || column === 1) continue;
      node.children.unshift({ type: 'text', value: source.toString().slice(offset - column + 1, offset) });
    }
  };
}

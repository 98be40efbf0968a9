// What the Markdown parser is taught beyond its grammar: to say whether a fence is closed, to give up on a text that
// would hold it for minutes, and to keep the indentation of what a person typed.
import type { Nodes, Root } from 'mdast';
import type { Data, Processor } from 'unified';

declare module 'mdast' {
  interface CodeData {
    /** Absent for indented code. */
    fence?: 'open' | 'closed';
  }
}

type Syntax = NonNullable<Data['micromarkExtensions']>[number];
type TreeBuilding = NonNullable<Data['fromMarkdownExtensions']>[number];
type Construct = Exclude<NonNullable<Syntax['text']>[string], unknown[] | undefined>;

const addSyntax = (processor: Processor, syntax: Syntax) => (processor.data().micromarkExtensions ??= []).push(syntax);
const addTreeBuilding = (processor: Processor, building: TreeBuilding) =>
  (processor.data().fromMarkdownExtensions ??= []).push(building);

/** Only the parser knows what closes a fence inside quotes and lists, so it leaves a note on each fenced block. */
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

/** Far beyond what anybody writes, and far below what would overflow the stack of a later stage or of the browser. */
const MAX_DEPTH = 100;
/** The parser may try each delimiter against all before it in its block: so many pairs are 2,000 in a single one. */
const MAX_DELIMITER_PAIRS = 2_000_000;

/** A construct for each of the characters that never matches, and only tells where the parser meets them. */
function watch(characters: string, meet: (tokenizer: ThisParameterType<Construct['tokenize']>) => void) {
  const construct: Construct = {
    tokenize(_effects, _ok, nok) {
      meet(this);
      return nok;
    },
  };
  return Object.fromEntries([...characters].map((character) => [character.charCodeAt(0), construct]));
}

/** Throws for a text beyond reason. Delimiters are counted as the parser meets them, so those in code are free. */
export function remarkLimits(this: Processor) {
  const counts = new WeakMap<object, number>();
  const add = (key: object, amount: number): number => {
    const count = (counts.get(key) ?? 0) + amount;
    counts.set(key, count);
    return count;
  };
  const limitDepth = (depth: number): void => {
    if (depth > MAX_DEPTH) throw new RangeError('The text is nested too deeply.');
  };
  // At each bullet of a line the parser reads the rest of it, to see whether it is a rule; the count below comes too late.
  const parse = this.parser!;
  this.parser = (source, file) => {
    if (/^[ \t>]*(?:[-*][ \t]+){500}/m.test(source)) throw new RangeError('A line has too many bullets.');
    return parse(source, file);
  };
  let line = { parser: {}, number: 0, containers: 0 };
  addSyntax(this, {
    // Each block's text has a tokenizer of its own.
    text: watch('*_~[]<', (block) => {
      if (add(block.parser, add(block, 1)) > MAX_DELIMITER_PAIRS)
        throw new RangeError('The text has too many delimiters.');
    }),
    document: watch('>-+*0123456789', (tokenizer) => {
      const { parser } = tokenizer;
      const number = tokenizer.now().line;
      if (line.parser !== parser || line.number !== number) line = { parser, number, containers: 0 };
      limitDepth((line.containers += 1));
    }),
  });
  const visit = (node: Nodes, depth: number): void => {
    limitDepth(depth);
    if ('children' in node) for (const child of node.children) visit(child, depth + 1);
  };
  return (tree: Root): void => visit(tree, 0);
}

/** People paste code without a fence: its lines keep their indentation, and a `# comment` stays one. */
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

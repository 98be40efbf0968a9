// Makes the Markdown parser give up on text that would keep it busy for minutes. Many patterns make it read the same
// text again and again. The limit is on the number of steps, because the same patterns are often harmless: long text
// with matching pairs, for example, takes few steps.
import type { Nodes, Root } from 'mdast';
import type { Processor } from 'unified';
import { addSyntax, at, type Construct, type Syntax } from './parserExtensions';
import { endOf, startOf } from './sourceBlocks';

type Tokenizer = ThisParameterType<Construct['tokenize']>;
type Effects = Parameters<Construct['tokenize']>[0];
type Token = ReturnType<Effects['exit']>;
type Spend = (steps: number) => void;

/** Far more than anybody writes, and far less than what would overflow the stack in a later stage or in the browser. */
const MAX_DEPTH = 100;
/**
 * This takes a few tenths of a second. A step is a character that is read, or one of the parser's events that is
 * skipped.
 */
const SPARE_STEPS = 12_000_000;
const STEPS_PER_CHAR = 50;
const SPARE_CELLS = 1000;
/** Each use of a link definition repeats the definition's address. */
const MAX_REPEATED_CHARS = 5_000_000;

function limitDepth(depth: number): void {
  if (depth > MAX_DEPTH) throw new RangeError('The text is nested too deeply.');
}

/** A construct that never matches. It only reports where the parser looks for one. */
const watcher = (meet: (tokenizer: Tokenizer, effects: Effects) => void): Construct => ({
  // Keeps this construct from making the parser look in more places.
  previous: () => false,
  tokenize(effects, _ok, nok) {
    meet(this, effects);
    return nok;
  },
});

/** Counts what the parser reads in one block's text, including what it reads while looking ahead or back. */
function countReading(block: Tokenizer, effects: Effects, spend: Spend): void {
  const { consume } = effects;
  const { sliceSerialize } = block;
  effects.consume = (code) => {
    spend(1);
    return consume(code);
  };
  block.sliceSerialize = (token, expandTabs) => {
    spend(token.end.offset - token.start.offset);
    return sliceSerialize(token, expandTabs);
  };
}

/**
 * At each closing delimiter, the parser goes back through its events to find the opening one. This counts those events,
 * or all events of the block if the last open delimiter doesn't match. Returns the function to call at a closing
 * bracket.
 */
function countPairing(block: Tokenizer, effects: Effects, spend: Spend): () => void {
  /** The open delimiters, with the index of their event. */
  const runs: { mark: string; index: number }[] = [];
  const brackets: number[] = [];
  const eventsSince = (index = 0): number => Math.max(0, block.events.length - index);
  // For each pair, the parser changes its list of events, which also moves the later ones.
  const close = (partner: number | undefined, pieces = 1): void =>
    spend(pieces * (eventsSince(partner) + eventsSince(0) / 50));

  // The parser records whether a run of `*`, `_` or `~` opens or closes only after the run has ended.
  let run: Token | undefined;
  const settleRun = (): void => {
    if (!run) return;
    const mark = block.sliceSerialize(run);
    const partner = run._close && runs.at(-1)?.mark === mark ? runs.pop() : undefined;
    if (run._close) close(partner?.index, mark.length);
    if (run._open && !partner) runs.push({ mark, index: block.events.length });
    run = undefined;
  };
  const { consume, exit } = effects;
  effects.consume = (code) => {
    settleRun();
    return consume(code);
  };
  effects.exit = (type) => {
    const token = exit(type);
    if (type === 'attentionSequence' || type === 'strikethroughSequenceTemporary') {
      run = token;
      // Long runs are split piece by piece.
      spend(10 * (token.end.offset - token.start.offset) ** 2);
    } else if (type === 'labelLink' || type === 'labelImage') {
      brackets.push(block.events.length);
    } else if (type === 'data' && brackets.length > 0) {
      // For each word that might be an address, the parser takes a quick look back for the open bracket.
      spend(eventsSince(brackets.at(-1)) / 5);
    }
    return token;
  };
  return () => {
    settleRun();
    const partner = brackets.pop();
    close(partner);
    // A delimiter that was opened in a link's text has no partner outside the link.
    while (partner !== undefined && (runs.at(-1)?.index ?? -1) > partner) runs.pop();
  };
}

function limitSteps(spend: Spend): Syntax {
  // The text of each block has its own tokenizer.
  const blocks = new WeakMap<object, () => void>();
  const count = (block: Tokenizer, effects: Effects): (() => void) => {
    if (!blocks.has(block)) {
      countReading(block, effects, spend);
      blocks.set(block, countPairing(block, effects, spend));
    }
    return blocks.get(block)!;
  };
  const passAllEvents = (tokenizer: Tokenizer) => spend(tokenizer.events.length);
  return {
    text: {
      ...at('*_~[!<`hHwW', watcher(count)),
      ...at(
        ']',
        watcher((block, effects) => count(block, effects)()),
      ),
    },
    // The parser goes through all events for a line that may underline a heading, and for a line that lacks the marks
    // of its quote or list.
    flow: at('=-', watcher(passAllEvents)),
    document: {
      null: [
        watcher((tokenizer) => {
          if (tokenizer.parser.lazy[tokenizer.now().line - 1]) passAllEvents(tokenizer);
        }),
      ],
    },
  };
}

function limitContainers(): Syntax {
  let line = { parser: {}, number: 0, containers: 0 };
  const meet = (tokenizer: Tokenizer): void => {
    const { parser } = tokenizer;
    const number = tokenizer.now().line;
    if (line.parser !== parser || line.number !== number) line = { parser, number, containers: 0 };
    limitDepth((line.containers += 1));
  };
  return { document: at('>-+*0123456789', watcher(meet)) };
}

/** Short Markdown can result in a huge page: short rows of a table are filled up, and references repeat an address. */
function limitTree(tree: Root, source: { toString(): string }): void {
  let cells = 0;
  let references = 0;
  let longestDefinition = 0;
  const visit = (node: Nodes, depth: number): void => {
    limitDepth(depth);
    if (node.type === 'table') cells += (node.align?.length ?? 0) * node.children.length;
    if (node.type === 'linkReference' || node.type === 'imageReference') references += 1;
    if (node.type === 'definition') longestDefinition = Math.max(longestDefinition, endOf(node) - startOf(node));
    if ('children' in node) for (const child of node.children) visit(child, depth + 1);
  };
  visit(tree, 0);
  if (cells > source.toString().length + SPARE_CELLS || references * longestDefinition > MAX_REPEATED_CHARS) {
    throw new RangeError('The text would fill too large a page.');
  }
}

/** Throws if the text exceeds the limits. The content of code blocks doesn't count. */
export function remarkLimits(this: Processor) {
  let stepsLeft = 0;
  const spend: Spend = (steps) => {
    if ((stepsLeft -= steps) < 0) throw new RangeError('The text takes too many steps to parse.');
  };
  const parse = this.parser!;
  this.parser = (source, file) => {
    // At each bullet in a line, the parser reads the rest of the line to see whether it is a horizontal rule. This
    // happens before any step is counted.
    if (/^[ \t>]*(?:[-*][ \t]+){500}/m.test(source)) throw new RangeError('A line has too many bullets.');
    stepsLeft = SPARE_STEPS + STEPS_PER_CHAR * source.length;
    return parse(source, file);
  };
  addSyntax(this, limitSteps(spend));
  addSyntax(this, limitContainers());
  return limitTree;
}

// Extends the Markdown parser: it reports whether a fence is closed and which number an item has, and leaves asterisks
// within words alone.
import type { Data, Processor } from 'unified';

declare module 'mdast' {
  interface CodeData {
    /** Undefined for indented code. */
    fence?: 'open' | 'closed';
  }
}

export type Syntax = NonNullable<Data['micromarkExtensions']>[number];
export type Construct = Exclude<NonNullable<Syntax['text']>[string], unknown[] | undefined>;
type TreeBuilding = NonNullable<Data['fromMarkdownExtensions']>[number];

export const addSyntax = (processor: Processor, syntax: Syntax) =>
  (processor.data().micromarkExtensions ??= []).push(syntax);
export const at = (characters: string, construct: Construct) =>
  Object.fromEntries([...characters].map((character) => [character.charCodeAt(0), construct]));
const addTreeBuilding = (processor: Processor, building: TreeBuilding) =>
  (processor.data().fromMarkdownExtensions ??= []).push(building);

/** Only the parser knows what closes a fence inside quotes and lists, and each item's number, so it records both. */
export function remarkSourceMarks(this: Processor): void {
  addTreeBuilding(this, {
    enter: {
      codeFencedFenceSequence() {
        const code = this.stack.findLast((node) => node.type === 'code');
        if (code) code.data = { fence: code.data?.fence ? 'closed' : 'open' };
      },
    },
    exit: {
      listItemValue(token) {
        this.stack.at(-1)!.data = { hProperties: { value: this.sliceSerialize(token) } };
      },
    },
  });
}

/** False for Chinese and Japanese, which have no spaces around emphasised words. */
const isInWord = (code: number | null): boolean => /[\p{Lu}\p{Ll}\p{Nd}]/u.test(String.fromCharCode(code ?? 0));

/** Reads a character between two letters or digits as text. */
const withinWord: Construct = {
  previous: isInWord,
  tokenize(effects, ok, nok) {
    const { previous } = this;
    return (character) => {
      effects.enter('data');
      effects.consume(character);
      effects.exit('data');
      return (next) => (isInWord(previous) && isInWord(next) ? ok(next) : nok(next));
    };
  },
};

/** An asterisk within a word belongs to it, as in "2*3*4" or in the German "Leser*innen und Autor*innen". */
export function remarkWordAsterisk(this: Processor): void {
  addSyntax(this, { text: at('*', withinWord) });
}

// Extends the Markdown parser: it reports whether a fence is closed and which number an item has, leaves asterisks
// within words alone, and shows what the user has typed as it is.
import type { Root } from 'mdast';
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

/** Dates, paths, patterns, and code without a fence would lose some of their characters. */
const NOT_IN_TYPED_TEXT =
  'attention autolink blockQuote characterEscape characterReference codeIndented definition gfmFootnoteDefinition ' +
  'hardBreakEscape headingAtx htmlFlow labelEnd labelStartImage labelStartLink list setextUnderline strikethrough ' +
  'thematicBreak';

/**
 * Moves a fence from behind a list marker to a line of its own, where the parser finds it. The code keeps its
 * indentation. If the next line has the same marker, both lines belong to a comment, as in "* ```".
 */
export const separateFences = (typed: string): string =>
  typed.replace(
    /^([ \t]*(?:[-*+]|\d+[.)]))[ \t]+(?=```[^`\n]*\n(?!\1)([ \t]*))/gm,
    (prefix, marker: string, indentation: string) => `${marker}\n${indentation.slice(0, prefix.length)}`,
  );

/** Shows text as it was typed, except for code and tables. Addresses become links, and references to images pictures. */
export function remarkTyped(this: Processor) {
  // Many people type a backtick as an apostrophe, as in "Wie geht`s?".
  addSyntax(this, { text: at('`', withinWord), disable: { null: NOT_IN_TYPED_TEXT.split(' ') } });
  addTreeBuilding(this, {
    // Two blanks at the end of a line would remove the indentation of the next one.
    enter: { hardBreakTrailing() {} },
    exit: {
      hardBreakTrailing() {},
      linePrefix(token) {
        if (!this.stack.some((node) => node.type === 'paragraph')) return;
        this.enter({ type: 'text', value: this.sliceSerialize(token) }, token);
        this.exit(token);
      },
    },
  });
  return (tree: Root, file: { toString(): string }): void => {
    const source = file.toString();
    for (const node of tree.children) {
      if (node.type !== 'paragraph') continue;
      node.children = node.children.map((child) => {
        // The parser takes what closes "<https://example.com/a>", „https://example.com/a“ or an address in JSON for a part
        // of it.
        if (child.type === 'link') child.url = child.url.replace(/[>"“”»].*/, '');
        if (child.type !== 'inlineCode') return child;
        // The backticks stay, because SQL and shells need them. If they are in different lines, they belong to code
        // without a fence, or to a fence in a quote.
        const value = source.slice(child.position?.start.offset, child.position?.end.offset);
        return { type: value.includes('\n') ? 'html' : 'inlineCode', value };
      });
      const { offset = 0, column = 1 } = node.position?.start ?? {};
      if (column > 1) node.children.unshift({ type: 'text', value: source.slice(offset - column + 1, offset) });
    }
  };
}

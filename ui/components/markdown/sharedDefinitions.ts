// If Markdown is parsed in pieces, makes its link definitions and footnotes available in every piece, wherever they
// are. The definitions are guessed at first. If the guess was wrong, the text is parsed again with those that were
// found.
import type { Element } from 'hast';
import type { Definition, FootnoteDefinition, FootnoteReference, Nodes, Root } from 'mdast';
import { defaultHandlers } from 'remark-rehype';
import type { Processor } from 'unified';
import { isSameList } from '@/ui/foundation/isSameList';
import { addSyntax } from './parserExtensions';

const DEFINITION_LINE = /^ {0,3}\[[^\]\n]+\]:.*$/gm;

type Definitions = Map<string, Definition | FootnoteDefinition>;

/** The part of each definition that its references use. */
const describe = (definitions: Definitions): string[] =>
  [...definitions].map(([key, node]) => (node.type === 'definition' ? `${key} ${node.url} ${node.title}` : key));

export class SharedDefinitions {
  #known: Definitions = new Map();
  #found: Definitions = new Map();
  /** The footnotes that the text refers to, in the order of their numbers. */
  readonly #numbered = new Map<string, FootnoteReference>();

  forget(): void {
    this.#known.clear();
    this.startReading();
  }

  mayOccurIn(lines: string): boolean {
    return lines.search(DEFINITION_LINE) >= 0;
  }

  /** Accepts everything that looks like a definition. The guess is only wrong for some lines in code. */
  guess(source: string, parse: (source: string) => Root): void {
    const lines = source.match(DEFINITION_LINE) ?? [];
    this.startReading();
    this.#collect(parse(lines.join('\n\n')));
    this.#known = this.#found;
  }

  startReading(): void {
    this.#found = new Map();
    this.#numbered.clear();
  }

  /** Returns whether the definitions that were used while reading were the right ones. If not, read the text again. */
  endReading(): boolean {
    const known = this.#known;
    this.#known = this.#found;
    return isSameList(describe(known), describe(this.#found));
  }

  /** Returns a paragraph that refers to each footnote once. Rendering it creates the footnotes of the whole text. */
  references(): Root {
    return { type: 'root', children: [{ type: 'paragraph', children: [...this.#numbered.values()] }] };
  }

  readonly footnoteReference: typeof defaultHandlers.footnoteReference = (state, node) => {
    const reference = defaultHandlers.footnoteReference(state, node);
    if (!this.#numbered.has(node.identifier)) this.#numbered.set(node.identifier, node);
    const number = [...this.#numbered.keys()].indexOf(node.identifier) + 1;
    (reference.children[0] as Element).children = [{ type: 'text', value: String(number) }];
    return reference;
  };

  /** Adds the last stage for the Markdown tree. */
  addTo(processor: Processor) {
    let informed: object | undefined;
    const namesOf = (type: string) =>
      [...this.#known.values()].filter((node) => node.type === type).map((node) => node.identifier.toUpperCase());
    const inform = (parser: { defined: string[]; gfmFootnotes?: string[] }): void => {
      if (informed === parser) return;
      informed = parser;
      parser.defined.push(...namesOf('definition'));
      (parser.gfmFootnotes ??= []).push(...namesOf('footnoteDefinition'));
    };
    addSyntax(processor, {
      document: {
        null: {
          // This never matches. It only accesses the parser at the start of each line, before any reference is read.
          tokenize(_effects, _ok, nok) {
            inform(this.parser);
            return nok;
          },
        },
      },
    });
    return (tree: Root): Root => {
      this.#collect(tree);
      return { ...tree, children: [...this.#known.values(), ...tree.children] };
    };
  }

  #collect(node: Nodes): void {
    if (node.type === 'definition' || node.type === 'footnoteDefinition') {
      const key = `${node.type} ${node.identifier}`;
      // A footnote may be cut off at the end of a piece. The next piece then contains all of it.
      if (node.type === 'footnoteDefinition' || !this.#found.has(key)) this.#found.set(key, node);
    }
    if ('children' in node) for (const child of node.children) this.#collect(child);
  }
}

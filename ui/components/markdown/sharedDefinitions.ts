// Lets a text that is parsed piece by piece use its link definitions and footnotes in every piece, wherever they stand:
// they are guessed at first, and where that was wrong, the text is read again with those that were found.
import type { Element } from 'hast';
import type { Definition, FootnoteDefinition, FootnoteReference, Nodes, Root } from 'mdast';
import { defaultHandlers } from 'remark-rehype';
import type { Processor } from 'unified';
import { isSameList } from '@/ui/foundation/isSameList';
import { addSyntax } from './parserExtensions';

const DEFINITION_LINE = /^ {0,3}\[[^\]\n]+\]:.*$/gm;

type Definitions = Map<string, Definition | FootnoteDefinition>;

/** What a reference takes from each definition. */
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

  mayStandIn(lines: string): boolean {
    return lines.search(DEFINITION_LINE) >= 0;
  }

  /** Takes what looks like a definition for one, which it is but for some in code. */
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

  /** Tells whether the definitions that were known during this reading are those of the text. */
  endReading(): boolean {
    const known = this.#known;
    this.#known = this.#found;
    return isSameList(describe(known), describe(this.#found));
  }

  /** A text that refers to each footnote once: the list below it is that of the whole text. */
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

  /** A stage for the Markdown tree, the last one. */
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
          // It never matches: it only meets the parser at the start of each line, before any reference is read.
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
      // The end of a piece can cut a footnote short, which the next one then holds as a whole.
      if (node.type === 'footnoteDefinition' || !this.#found.has(key)) this.#found.set(key, node);
    }
    if ('children' in node) for (const child of node.children) this.#collect(child);
  }
}

// If Markdown is parsed in pieces, makes its link definitions and footnotes available in every piece, wherever they
// are. While a text streams, they are added as soon as they are found. For a long file, they are guessed at first. If the
// guess was wrong, the file is parsed again with those that were found.
import type { Element } from 'hast';
import type { Definition, FootnoteDefinition, FootnoteReference, Nodes, Root } from 'mdast';
import { defaultHandlers } from 'remark-rehype';
import type { Processor } from 'unified';
import { isSameList } from '@/ui/foundation/isSameList';
import { addSyntax } from './parserExtensions';

const DEFINITION_LINE = /^ {0,3}\[[^\]\n]+\]:.*$/gm;

type Definitions = Map<string, Definition | FootnoteDefinition>;

/** Two references with the same label have the same key, even if the label is broken into lines in a quote. */
const labelKey = (label: string): string =>
  label
    .replace(/[\s>]+/g, '')
    .toLowerCase()
    .toUpperCase();

/** Whether the text may refer to one of these labels. It may also contain the label in code. */
export const mayReferTo = (text: string, labels: ReadonlySet<string>): boolean =>
  (text.match(/\[(?:\\.|[^\\[\]])+\]/gs) ?? []).some((label) => labels.has(labelKey(label)));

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

  /** Adds the definitions that were found in the last pieces. Returns the labels whose references may change. */
  learn(): ReadonlySet<string> {
    const added = [...this.#found].filter(([key]) => !this.#known.has(key));
    this.#found = new Map();
    for (const [key, node] of added) this.#known.set(key, node);
    // A new footnote can change the numbers of the others.
    const hasFootnote = added.some(([, { type }]) => type === 'footnoteDefinition');
    if (hasFootnote) this.#numbered.clear();
    const changed = hasFootnote ? [...this.#known] : added;
    return new Set(
      changed.map(([, { type, identifier }]) =>
        labelKey(type === 'definition' ? `[${identifier}]` : `[^${identifier}]`),
      ),
    );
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
      return { ...tree, children: [...this.#usedIn(tree), ...tree.children] };
    };
  }

  /** Returns the known definitions that the text needs, including those that its footnotes need. */
  #usedIn(text: Root): ReadonlySet<Definition | FootnoteDefinition> {
    const used = new Set<Definition | FootnoteDefinition>();
    const visit = (node: Nodes): void => {
      if ('identifier' in node) {
        const type = node.type.startsWith('footnote') ? 'footnoteDefinition' : 'definition';
        const definition = this.#known.get(`${type} ${node.identifier}`);
        if (definition && !used.has(definition)) {
          used.add(definition);
          visit(definition);
        }
      }
      if ('children' in node) node.children.forEach(visit);
    };
    visit(text);
    return used;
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

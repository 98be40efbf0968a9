// Lets a text that is parsed piece by piece use its link definitions and footnotes in every piece, wherever they stand.
import type { Element } from 'hast';
import type { Definition, FootnoteDefinition, FootnoteReference, Nodes, Root } from 'mdast';
import { defaultHandlers } from 'remark-rehype';
import type { Processor } from 'unified';
import { addSyntax } from './parserExtensions';

export class SharedDefinitions {
  readonly #links = new Map<string, Definition>();
  readonly #notes = new Map<string, FootnoteDefinition>();
  /** The footnotes that the text refers to, in the order of their numbers. */
  readonly #numbered = new Map<string, FootnoteReference>();

  get size(): number {
    return this.#links.size + this.#notes.size;
  }

  clear(): void {
    this.#links.clear();
    this.#notes.clear();
    this.restartNumbers();
  }

  restartNumbers(): void {
    this.#numbered.clear();
  }

  /** Has the parser know the definitions of the pieces before, and takes those of this one. */
  readonly plugin = this.#createPlugin();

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

  #createPlugin() {
    const links = this.#links;
    const notes = this.#notes;
    const namesOf = (nodes: Map<string, unknown>) => [...nodes.keys()].map((name) => name.toUpperCase());
    const collect = (node: Nodes): void => {
      if (node.type === 'definition' && !links.has(node.identifier)) links.set(node.identifier, node);
      // The end of a piece can cut a footnote short, which the next one then holds as a whole.
      if (node.type === 'footnoteDefinition') notes.set(node.identifier, node);
      if ('children' in node) node.children.forEach(collect);
    };
    return function sharedDefinitions(this: Processor) {
      let informed: object | undefined;
      addSyntax(this, {
        document: {
          null: {
            // It never matches: it only meets the parser at the start of each line, before any reference is read.
            tokenize(_effects, _ok, nok) {
              if (informed !== this.parser) {
                informed = this.parser;
                this.parser.defined.push(...namesOf(links));
                (this.parser.gfmFootnotes ??= []).push(...namesOf(notes));
              }
              return nok;
            },
          },
        },
      });
      return (tree: Root): Root => {
        collect(tree);
        return { ...tree, children: [...links.values(), ...notes.values(), ...tree.children] };
      };
    };
  }
}

// The Markdown inside a quote or a list item that still grows: its lines without the container's marks. Only lines that
// plainly belong to the container are taken; at any other, the parser has to see the container itself.
import type { Blockquote, ListItem } from 'mdast';
import { lineStart, startOf } from './sourceBlocks';

/** The content of a line; nothing for a line that may lie outside. */
type Unmark = (line: string, isFirst: boolean) => string | undefined;

const unquote: Unmark = (line) => {
  // A tab right behind the mark is partly the mark's and partly content.
  const mark = /^ {0,3}>(?: |(?![ \t]))/.exec(line)?.[0];
  return mark === undefined ? undefined : line.slice(mark.length);
};

const outdent =
  (width: number): Unmark =>
  (line, isFirst) => {
    if (/^ *\r?\n?$/.test(line)) return line.replace(new RegExp(`^ {0,${width}}`), '');
    return isFirst || line.startsWith(' '.repeat(width)) ? line.slice(width) : undefined;
  };

export class ContainerSource {
  /** The content of the complete lines, and where the source of the others begins. */
  #content = '';
  #read: number;

  private constructor(
    private readonly start: number,
    private readonly unmark: Unmark,
  ) {
    this.#read = start;
  }

  /** For a node that was parsed from `text`, which lies at `shift` in the source. */
  static of(node: Blockquote | ListItem, text: string, shift: number): ContainerSource | undefined {
    const start = lineStart(text, startOf(node));
    if (node.type === 'blockquote') return new ContainerSource(start + shift, unquote);
    const marker = /^ {0,3}(?:[-+*]|\d+[.)]) {1,4}(?=\S)/.exec(text.slice(start))?.[0];
    return marker === undefined ? undefined : new ContainerSource(start + shift, outdent(marker.length));
  }

  /** The content up to the end of the source; nothing once a line may lie outside the container. */
  read(source: string): string | undefined {
    for (const line of source.slice(this.#read).match(/[^\n]*\n|[^\n]+/g) ?? []) {
      const content = this.unmark(line, this.#read === this.start);
      if (content === undefined) return undefined;
      if (!line.endsWith('\n')) return this.#content + content;
      this.#content += content;
      this.#read += line.length;
    }
    return this.#content;
  }
}

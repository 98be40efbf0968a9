// Extracts the Markdown inside a quote or a list item that is still streaming: its lines without the container's marks.
// Only lines that clearly belong to the container are accepted. After any other line, the parser has to read the whole
// container again.
import type { Blockquote, ListItem } from 'mdast';
import { lineStart, startOf } from './sourceBlocks';

/** Returns the content of a line, or undefined if the line may be outside the container. */
type Unmark = (line: string, isFirst: boolean) => string | undefined;

const unquote: Unmark = (line) => {
  // A tab directly after the mark belongs partly to the mark and partly to the content, so such a line isn't accepted.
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
  /** The content of the complete lines, and the offset in the source where the other lines begin. */
  #content = '';
  #read: number;

  private constructor(
    private readonly start: number,
    private readonly unmark: Unmark,
  ) {
    this.#read = start;
  }

  /** For a node that was parsed from `text`, which begins at `shift` in the source. */
  static of(node: Blockquote | ListItem, text: string, shift: number): ContainerSource | undefined {
    const start = lineStart(text, startOf(node));
    if (node.type === 'blockquote') return new ContainerSource(start + shift, unquote);
    const marker = /^ {0,3}(?:[-+*]|\d+[.)]) {1,4}(?=\S)/.exec(text.slice(start))?.[0];
    return marker === undefined ? undefined : new ContainerSource(start + shift, outdent(marker.length));
  }

  /** Returns the content up to the end of the source, or undefined once a line may be outside the container. */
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

// Builds the tree of text that the user has typed. It isn't read as Markdown, which would change dates, paths, patterns,
// and code without a fence. Only code, tables and web addresses look different.
import type { Paragraph, PhrasingContent, Root, RootContent, Table } from 'mdast';
import { ADDRESS } from './webAddresses';

/** A fence at the start of a line, or behind a list marker, a colon or a full stop. The code may follow it directly. */
const OPENING = /^([*+](?=\s)|.*(?:[-.)](?=\s)|[:：。]))?[ \t]*(`{3,})(?!`|.*```)[ \t]*(?:([\w+#.-]+)[ \t]*$)?(.*)$/;
/** A fence on a line of its own or directly behind the code, but not the "+```" of a diff. */
const CLOSING = /^([ \t]*|.*[^\s`*+-])(`{3,})[ \t]*$/;
/** A line with a bar, a line of bars and dashes, and all lines with a bar below them. */
const TABLE = /^([^|\n]*\|.*\n(?=.*-)(?=.*\|)[ \t|:-]+(?:\n[^|\n]*\|.*)*)$/m;
/** Many people type a backtick as an apostrophe, as in "Wie geht`s?". */
const INLINE_CODE = /(?<![\p{Lu}\p{Ll}\p{Nd}`])`+[^`\n]+`+/u;
const INLINE = new RegExp(`(${INLINE_CODE.source}|${ADDRESS.source})`, 'iu');

const toInline = (text: string): PhrasingContent[] =>
  text.split(INLINE).map((value, index) => {
    // In a node of the type "text", blanks around line breaks and emoji codes would be replaced.
    if (index % 2 === 0) return { type: 'html', value };
    if (value.startsWith('`')) return { type: 'inlineCode', value };
    return { type: 'link', url: value.replace(/^www/i, 'http://www'), children: [{ type: 'html', value }] };
  });

function toParagraphs(source: string): Paragraph[] {
  const text = source.replace(/^\s*\n/, '').trimEnd();
  const paragraphs = text.split(/(?<!\n)\n\n/).filter(Boolean);
  const data = { hProperties: { className: ['markdown-verbatim'] } };
  return paragraphs.map((paragraph) => ({ type: 'paragraph', data, children: toInline(paragraph) }));
}

function toTable(source: string): Table {
  const lines = source.replace(/^[ \t]*\||\|[ \t]*$/gm, '').split('\n');
  const [head = [], marks = [], ...rows] = lines.map((line) => line.split(/(?<!\\)\|/));
  return {
    type: 'table',
    align: marks.map((mark) => (/-:/.test(mark) ? (/:-/.test(mark) ? 'center' : 'right') : null)),
    children: [head, ...rows].map((cells) => ({
      type: 'tableRow',
      children: cells.map((cell) => ({ type: 'tableCell', children: toInline(cell.trim()) })),
    })),
  };
}

/** `opening` is the match of the fence above the text, if it is code. */
function toBlocks(source: string, opening?: string[]): RootContent[] {
  if (!opening) return source.split(TABLE).flatMap<RootContent>((piece, n) => (n % 2 ? toTable : toParagraphs)(piece));
  // Below a list marker, the code is as far to the right as its fence.
  const column = opening[0]!.search(/[^\s\d.)*+-]/);
  const [margin] = /^[ \t]*/.exec(source.slice(0, column))!;
  return [{ type: 'code', lang: opening[3], value: `\n${source}`.replaceAll(`\n${margin}`, '\n').slice(1) }];
}

export function parseTyped(text: string): Root {
  const children: RootContent[] = [];
  let lines: string[] = [];
  let opening: string[] | undefined;
  for (const line of text.split(/\r?\n/)) {
    const fence = (opening ? CLOSING : OPENING).exec(line);
    if (!fence || (opening && fence[2]!.length < opening[2]!.length)) {
      lines.push(line);
      continue;
    }
    if (fence[1]?.trim()) lines.push(fence[1]);
    children.push(...toBlocks(lines.join('\n'), opening));
    lines = fence[4] ? [fence[4]] : [];
    opening = opening ? undefined : fence;
  }
  return { type: 'root', children: [...children, ...toBlocks(lines.join('\n'), opening)] };
}

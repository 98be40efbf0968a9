// Builds the tree of text that the user has typed. It isn't read as Markdown, which would change dates, paths, patterns,
// and code without a fence. Only code, tables and web addresses look different.
import type { Paragraph, PhrasingContent, Root, RootContent, Table } from 'mdast';
import { ADDRESS } from './webAddresses';

/** What is before a fence in a comment, a quote or a diff: only signs, but not the bullet of a list. */
const SIGNS = /^(?!\s*$|\s*-\s|[*+]\s)[\s>#%;/|*+-]+$/;
/** A fence that is part of a sentence or a string, as in "Don't write ``` around it." and `startsWith("```")`. */
const MENTION = /\p{L} +`{3,}(?: +\S|[.,;:!?)])|(["'])```.*\1/u;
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

interface Code {
  /** The line with the fence above the code. */
  opening: string;
  fence: string;
  lang?: string;
}

function toBlocks(source: string, code?: Code): RootContent[] {
  if (!code) return source.split(TABLE).flatMap<RootContent>((piece, n) => (n % 2 ? toTable : toParagraphs)(piece));
  // Below a list marker, the code is as far to the right as its fence.
  const column = code.opening.search(/[^\s\d.)*+-]/);
  const [margin] = /^[ \t]*/.exec(source.slice(0, column))!;
  return [{ type: 'code', lang: code.lang, value: `\n${source}`.replaceAll(`\n${margin}`, '\n').slice(1) }];
}

export function parseTyped(text: string): Root {
  const all = text.split(/\r?\n/);
  const lastFence = all.findLastIndex((line) => line.includes('```'));
  const children: RootContent[] = [];
  let lines: string[] = [];
  let code: Code | undefined;
  for (const [index, line] of all.entries()) {
    const [before = '', fence = '', after = '', ...others] = line.split(/(`{3,})/);
    const isText = !fence || others.length > 0 || SIGNS.test(before) || MENTION.test(line);
    const isFirst = !before.trim();
    // In "``` thanks" below code, the word isn't a language.
    const lang = /^\w[\w+#.-]*$/.exec(code ? after.trimEnd() : after.trim())?.[0];
    // Code can contain shorter fences, and the beginning of other code. Code that begins behind text must also end.
    const fits = code ? fence.length >= code.fence.length && !(isFirst && lang) : isFirst || index < lastFence;
    if (isText || !fits) {
      lines.push(line);
      continue;
    }
    if (!isFirst) lines.push(before);
    children.push(...toBlocks(lines.join('\n'), code));
    lines = after.trim() && (code || !lang) ? [after] : [];
    code = code ? undefined : { opening: line, fence, lang };
  }
  return { type: 'root', children: [...children, ...toBlocks(lines.join('\n'), code)] };
}

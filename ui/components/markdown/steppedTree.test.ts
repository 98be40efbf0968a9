// Text that is parsed in steps gives the same result as text parsed in one go, and replaces the previous text
// gradually.
import { renderToStaticMarkup } from 'react-dom/server';
import { expect, it } from 'vitest';
import { GrowingTree } from './growingTree';
import { MarkdownView } from './markdownView';
import { createPipeline } from './pipeline';
import { SharedDefinitions } from './sharedDefinitions';
import { SteppedTree } from './steppedTree';

const keep = (url: string) => url;
const whole = new Set(['table']);

/** `onParse` receives each text that is parsed. */
function steppedView(onParse: (source: string) => void = () => undefined): MarkdownView {
  const shared = new SharedDefinitions();
  const { parse, toHtml } = createPipeline(keep, 'id', undefined, shared);
  const observed = { toHtml, parse: (source: string) => (onParse(source), parse(source)) };
  return new MarkdownView(new SteppedTree(observed, shared, whole), {});
}

/** Removes the boxes around lines of code, and whitespace between elements. */
const markup = (view: MarkdownView, source: string): string =>
  renderToStaticMarkup(view.render(source, false))
    .replace(/<\/?span[^>]*>/g, '')
    .replace(/\n+(?=<)|(?<=>)\n+/g, '');

const LONG = [
  '[early]: /early',
  ...Array.from({ length: 16 }, (_, n) => [
    `# Part ${n}`,
    `See [early], [late] and [this][late].${n % 5 === 3 ? `[^n${15 - n}]` : ''}`,
    'A line of a long paragraph\n'.repeat(n),
    `- item\n- ${'word '.repeat(90)}\n  - inner\n\n  ${'A line of an item\n  '.repeat(n)}`,
    '| a | b |\n|---|---|\n| 1 | [late] |',
    '```ts\nconst a = "x";\n\n\n- b;\n```',
  ]).flat(),
  ...Array.from({ length: 16 }, (_, n) => `[^n${n}]: Note ${n}\n\n    and more of it\n`),
  '[late]: /late',
].join('\n\n');

it('ends with the same result as parsing in one go, including late definitions and footnotes', () => {
  const view = steppedView();
  const first = markup(view, LONG);
  expect(first.length).toBeLessThan(LONG.length / 2);
  expect(first).toContain('<a href="/late">late</a>');
  while (view.isPartial) void view.render(LONG, false);
  const atOnce = new MarkdownView(new GrowingTree(createPipeline(keep, 'id'), whole), {});
  expect(markup(view, LONG)).toBe(markup(atOnce, LONG));
});

it('keeps the end of the previous text until the new one has been read that far', () => {
  const view = steppedView();
  do void view.render(LONG, false);
  while (view.isPartial);
  const changed = LONG.replace('Part 1', 'Changed').replace('Part 15', 'Last');
  const first = markup(view, changed);
  expect(first).toContain('Changed');
  expect(first).toContain('Part 15');
  while (view.isPartial) void view.render(changed, false);
  expect(markup(view, changed)).not.toContain('Part 15');
});

/** Returns the length of the longest text that is parsed at once, or undefined if the source is shown as plain text. */
function longestStep(source: string): number | undefined {
  let longest = 0;
  const view = steppedView(({ length }) => (longest = Math.max(longest, length)));
  do if (view.render(source, false) === undefined) return undefined;
  while (view.isPartial);
  return longest;
}

const outline = (lists: number): string => `- All of them\n${'  - a line\n    - another line\n'.repeat(lists)}`;
const PICTURE = `![A picture](data:image/png;base64,${'A'.repeat(250_000)})\n`;
const LOG = `\`\`\`\n- a line\n${`  - ${'word '.repeat(40)}\n`.repeat(1000)}\`\`\`\n`;

it.each([
  ['a list', '* an entry\n'.repeat(1000), 5000],
  ['an indented list', '  * an entry\r\n'.repeat(1000), 5000],
  ['indented paragraphs', '   A paragraph\n\n'.repeat(1000), 5000],
  ['long items', outline(200).repeat(3), 7000],
  ['code that looks like a list', LOG, LOG.length + 100],
  ['a long line of tildes before a backtick', `${'~'.repeat(200_000)}\``, 200_100],
  ['a long picture before a list', `${PICTURE}\n- a line`, PICTURE.length + 100],
])('reads no more of %s at once than it has to', (_what, source, most) => {
  expect(longestStep(`# Notes\n\n${source}\nThe end\n`)).toBeLessThan(most);
});

it.each([
  ['an outline', outline(5000)],
  ['a quoted outline', outline(5000).replaceAll(/^(?=.)/gm, '> ')],
  ['an outline below code with a line of tildes', `\`\`\`\nerror\n  ~~~~~\n\`\`\`\n${outline(5000)}`],
])('gives up on %s that would block the page for seconds', (_what, source) => {
  expect(longestStep(`# Notes\n\n${source}`)).toBeUndefined();
});

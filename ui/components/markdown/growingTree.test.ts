// Streaming a reply piece by piece gives the same result as rendering it in one go, and parses only the end each time.
import { renderToStaticMarkup } from 'react-dom/server';
import { beforeEach, expect, it, vi } from 'vitest';
import { GrowingTree } from './growingTree';
import { MarkdownView } from './markdownView';
import { createPipeline } from './pipeline';
import { SharedDefinitions } from './sharedDefinitions';
import { StreamedTree } from './streamedTree';

const pipeline = createPipeline((url) => url, 'id');
const newView = () => new MarkdownView(new GrowingTree(pipeline, new Set()), {});

/** Also applies definitions to the text before them. `onParse` receives each text that is parsed. */
function replyView(onParse: (source: string) => void = () => undefined): MarkdownView {
  const shared = new SharedDefinitions();
  const { parse, toHtml } = createPipeline((url) => url, 'id', undefined, shared);
  const observed = { toHtml, parse: (source: string) => (onParse(source), parse(source)) };
  return new MarkdownView(new StreamedTree(observed, shared, new Set()), {});
}

// Time stands still, so that no update of a long text has to wait.
beforeEach(() => void vi.useFakeTimers({ toFake: ['performance'] }));

const markup = (view: MarkdownView, source: string, growing: boolean): string =>
  renderToStaticMarkup(view.render(source, growing));

const FADES = / class="animate-ground-fade-in"| animate-ground-fade-in| style="animation-delay[^"]*"/g;

/** Removes the spans of words and code, the fades, and whitespace between elements. */
const plain = (html: string): string =>
  html
    .replace(/<\/?span[^>]*>/g, '')
    .replace(FADES, '')
    .replace(/\n+(?=<)|(?<=>)\n+/g, '');

const CODE = Array.from({ length: 16 }, (_, index) => `  if (a < ${index}) { return "x"; } // note`).join('\n');
const LINES = [
  'some text',
  'more **bold** words',
  '',
  '',
  '',
  '- item',
  '- two',
  '  second paragraph',
  '  - nested',
  '* star',
  '1. one',
  '2. two',
  '10) ten',
  '# Head',
  '---',
  '===',
  '- - -',
  '* * *',
  '```js',
  CODE,
  '```',
  '~~~',
  '    indented',
  '> quote',
  '> - item',
  '| a | b |',
  '|---|---|',
  '| 1 | 2 |',
  '<div>',
  '<!-- c',
  '-->',
  '-',
  '2.',
  '- [x] done',
  '`code` :smile: x:smile:',
  '"title"',
];
const DEFINITIONS = [
  '[one]: /1',
  '[two]: </2> "t',
  'see [one] and [x][two]',
  'a note[^1]',
  '[^1]: the note',
  '> [two]: /q',
];

function random(seed: number): (below: number) => number {
  let state = seed;
  return (below) => {
    state = (state * 1103515245 + 12345) % 2 ** 31;
    return Math.floor((state / 2 ** 31) * below);
  };
}

const randomText = (next: (below: number) => number, lines: readonly string[]): string =>
  Array.from({ length: 4 + next(18) }, () => lines[next(lines.length)]).join('\n');

it('renders streamed text like complete text at every step', () => {
  for (let seed = 1; seed <= 20; seed += 1) {
    const next = random(seed * 7919);
    const source = randomText(next, LINES);
    const view = newView();
    for (let end = 0; end < source.length; end = Math.min(source.length, end + 1 + next(24))) {
      const text = source.slice(0, end);
      expect(plain(markup(view, text, true)), JSON.stringify(text)).toBe(plain(markup(newView(), text, false)));
    }
    expect(markup(view, source, false), JSON.stringify(source)).toBe(markup(newView(), source, false));
  }
});

it.each([
  ['12. March\n13. March\n3. April\n4. April\n1. May\n2. May', [12, 0, 3, 0, 1, 0]],
  ['1. one\n1. two\n1. three\n1. four', [0, 0, 0, 0]],
])('numbers the items as they are written, but counts a list that only repeats "1.": %j', (source, numbers) => {
  const view = newView();
  for (let end = 1; end <= source.length; end += 1) {
    const text = source.slice(0, end);
    expect(plain(markup(view, text, true)), text).toBe(plain(markup(newView(), text, false)));
  }
  const marks = markup(view, source, true).match(/<ol start="\d+"><li|<li(?: value="\d+")?/g);
  expect(marks?.map((mark) => Number(/\d+/.exec(mark)))).toEqual(numbers);
});

it('leaves room for the highest number of a list', () =>
  expect(markup(newView(), '1. one\n1945. two\n3. three', true)).toContain('<ol style="--digits:4">'));

it('applies link definitions and footnotes to the whole text as soon as their lines are complete', () => {
  const lines = [...LINES, ...DEFINITIONS, ...DEFINITIONS, ...DEFINITIONS, '', '', ''];
  // The list of footnotes appears at the end, and with it the links back to the text.
  const withoutList = (html: string): string => plain(html.replace(/<section.*<\/section>| id="id-fnref[^"]*"/gs, ''));
  for (let seed = 1; seed <= 30; seed += 1) {
    const next = random(seed * 7919);
    const source = `${randomText(next, lines)}\n`;
    const view = replyView();
    for (let end = 0; end < source.length;) {
      end = Math.min(source.length, end + 1 + next(24));
      const text = source.slice(0, end);
      const streamed = markup(view, text, true);
      if (!text.endsWith('\n')) continue;
      expect(withoutList(streamed), JSON.stringify(text)).toBe(withoutList(markup(newView(), text, false)));
    }
    expect(markup(view, source, false), JSON.stringify(source)).toBe(markup(newView(), source, false));
  }
});

it.each([
  ['a quote', '> ', '> '],
  ['an item', '- a\n- ', '  '],
  ['a task', '1. [x] task\n   ', '   '],
  ['an item in a quote', '> - ', '>   '],
  ['a long paragraph', 'Some *words* and `code`,  \nand more of them in a line.\n'.repeat(26), ''],
])('renders text that is streamed into %s like complete text at every step', (_where, opening, mark) => {
  for (let seed = 1; seed <= 6; seed += 1) {
    const next = random(seed * 104_729);
    const lines = Array.from({ length: 14 }, () => LINES[next(LINES.length)]).join('\n');
    const start = `${opening}${'word '.repeat(80)}`;
    // Occasionally a line is outside the container.
    const source = start + `\n${lines}`.replace(/\n/g, () => (next(20) === 0 ? '\n' : `\n${mark}`));
    const view = newView();
    for (let end = start.length; end < source.length; end += 1 + next(24)) {
      const text = source.slice(0, end);
      expect(plain(markup(view, text, true)), JSON.stringify(text)).toBe(plain(markup(newView(), text, false)));
    }
    expect(markup(view, source, false)).toBe(markup(newView(), source, false));
  }
});

it('keeps the checkbox of a long task if the start of its sub-list looks like the underline of a heading', () => {
  const view = newView();
  const source = `- [x] ${'word '.repeat(100)}\n  -`;
  markup(view, source, true);
  expect(markup(view, `${source} item`, true)).toContain('checkbox');
});

it.each([
  ['paragraphs', (n: number) => `Paragraph ${n} of a long reply, with a few words more.\n\n`],
  ['a list', (n: number) => `${n + 1}. item ${n} of a long list\n`],
  ['a table', (n: number) => (n === 0 ? '| a | b |\n|---|---|\n' : `| row | ${n} |\n`)],
  ['a code block', (n: number) => (n === 0 ? '```ts\n' : `const value${n} = "${n}"; // a line\n`)],
  ['a log', (n: number) => (n === 0 ? '```\n' : `[INFO]: started\n[${n}]: started\n`)],
  ['a list of links', (n: number) => (n < 200 ? `See [the docs][${n}].\n\n` : `[${n - 200}]: https://a.b/${n}\n`)],
])('parses as little at the end of %s as at its start', (_what, piece) => {
  let parsed = 0;
  const view = replyView((text) => (parsed += text.length));
  let source = '';
  for (let n = 0; n < 400; n += 1) {
    source += piece(n);
    parsed = 0;
    void view.render(source, true);
    expect(parsed).toBeLessThan(2000);
  }
});

it('updates a reply less often while its last block takes long, but shows all of it at the end', () => {
  const view = newView();
  const long = 'word '.repeat(700);
  markup(view, long, true);
  vi.advanceTimersByTime(30);
  view.notifyShown();
  expect(markup(view, `${long}more`, true)).not.toContain('more');
  expect(view.isPartial).toBe(true);
  vi.advanceTimersByTime(60);
  expect(markup(view, `${long}more`, true)).toContain('more');
  expect(view.isPartial).toBe(false);
  expect(markup(view, `${long}more, and the end`, false)).toContain('end');
});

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

function steppedView(): MarkdownView {
  const shared = new SharedDefinitions();
  return new MarkdownView(new SteppedTree(createPipeline(keep, 'id', false, undefined, shared), shared, whole), {});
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

it('gives up on a list item that would block the page for seconds', () => {
  const outline = `# Notes\n\n- All of them\n${'  - a line\n    - another line\n'.repeat(5000)}`;
  const view = steppedView();
  do if (view.render(outline, false) === undefined) return;
  while (view.isPartial);
  expect.fail('The outline was rendered.');
});

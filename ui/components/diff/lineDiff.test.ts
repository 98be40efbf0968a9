import { expect, it } from 'vitest';
import { plainLineDiff } from '@/test/support/plainLineDiff';
import { collapseContext, diffTextsToFileModel, MAX_LCS_LINES, type DiffLine } from './lineDiff';

const rows = (lines: DiffLine[]) => lines.map(({ type, ln, code }) => `${type} ${ln} ${code}`);
const numbered = (count: number) => Array.from({ length: count }, (_, index) => `line ${index + 1}`);
const diff = (oldLines: string[], newLines: string[]) =>
  diffTextsToFileModel('a.ts', oldLines.join('\n'), newLines.join('\n'));

it.each([
  ['a\nb\nc', 'a\nx\nc', ['ctx 1 a', 'del 2 b', 'add 2 x', 'ctx 3 c']],
  ['x\na', 'a\nx', ['del 1 x', 'ctx 1 a', 'add 2 x']],
  ['a\nb', 'c\nd', ['del 1 a', 'del 2 b', 'add 1 c', 'add 2 d']],
  ['a', 'a\na', ['add 1 a', 'ctx 2 a']],
  [null, 'a\nb\n', ['add 1 a', 'add 2 b']],
  ['\n', undefined, ['del 1 ']],
  ['a', 'a\n', ['ctx 1 a']],
  ['a\r\n', 'a\n\n', ['del 1 a\r', 'add 1 a', 'add 2 ']],
])('compares %j with %j', (oldText, newText, expected) => {
  expect(rows(diffTextsToFileModel('a.ts', oldText, newText).lines)).toEqual(expected);
});

it('chooses the same rows as a simple implementation, even among many equal lines', () => {
  let seed = 1;
  const below = (limit: number) => (seed = (seed * 48271) % 2147483647) % limit;
  for (let round = 0; round < 400; round++) {
    const kinds = 1 + below(round % 2 ? 4 : 90);
    const someLines = () => Array.from({ length: below(140) }, () => String(below(kinds)));
    const [oldLines, newLines] = [someLines(), someLines()];
    expect(rows(diff(oldLines, newLines).lines)).toEqual(plainLineDiff(oldLines, newLines));
  }
});

it('treats text beyond the limit as completely replaced', () => {
  const [longest, tooLong] = [numbered(MAX_LCS_LINES), numbered(MAX_LCS_LINES + 1)];
  expect(diff(longest, longest)).toMatchObject({ additions: 0, deletions: 0 });
  const { lines, ...counts } = diff(longest, tooLong);
  expect(counts).toMatchObject({ additions: 4001, deletions: 4000 });
  expect(rows(lines.slice(3999, 4001))).toEqual(['del 4000 line 4000', 'add 1 line 1']);
});

it.each([
  [9, [1, 9], '- + 2 3 4 (1) 6 7 8 - +'],
  [8, [1, 8], '- + 2 3 4 5 6 7 - +'],
  [20, [11], '1 2 3 (4) 8 9 10 - + 12 13 14 (3) 18 19 20'],
  [0, [], ''],
])('collapses %i lines with changes at %j', (count, changed, expected) => {
  const before = numbered(count);
  const after = before.map((line, index) => (changed.includes(index + 1) ? 'changed' : line));
  const shown = collapseContext(diff(before, after).lines).map(
    ({ type, ln, count: hidden }) => ({ add: '+', del: '-', ctx: ln, collapse: `(${hidden})` })[type],
  );
  expect(shown.join(' ')).toBe(expected);
});

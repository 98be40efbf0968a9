// The grid: which rows it shows, in which order, and how wide its columns are.
import { cleanup, fireEvent, render, screen } from '@testing-library/react';
import { afterEach, expect, it } from 'vitest';
import { estimateWidths } from './columnWidths';
import { compareCells, isNumericColumn, parseNumeric, sortKeys } from './compareCells';
import { DataTable } from './DataTable';

afterEach(cleanup);

const rowTexts = () =>
  Array.from(document.querySelectorAll('tbody tr'), (row) =>
    Array.from(row.children, ({ textContent }) => textContent),
  );
const names = () =>
  rowTexts()
    .map(([name]) => name)
    .join('');
const sortBy = (name: string) => fireEvent.click(screen.getByRole('button', { name }), { shiftKey: true });
const sortedColumns = () => screen.getAllByRole('columnheader').map((header) => header.getAttribute('aria-sort'));

it('recognises numbers in different notations', () => {
  const numbers = ['$1,200.50', '31 €', '12 %', '1\u00a0000', '-.5e1', '0x1F', "1'200.50", '−1.204,50 €', 'R$ 9,90'];
  expect(numbers.map((text) => parseNumeric(text))).toEqual([1200.5, 31, 12, 1000, -5, 31, 1200.5, -1204.5, 9.9]);
  const texts = ['', ' $ ', '(5)', 'N/A', '1.2.3', 'Infinity', '1e999', "6'2"];
  expect(texts.filter((text) => parseNumeric(text) !== undefined)).toEqual([]);
});

it.each([
  ['amounts', true, ['€1,234.50', '', '8', 'n/a']],
  ['codes with leading zeros', false, ['01234', '10115', '00501']],
  ['dates', false, ['2026-01-05', '2026-02-11']],
  ['text and a single number', false, ['abc', '', '12']],
])('recognises whether a column contains amounts: %s', (_, expected, cells) => {
  const rows = cells.map((cell) => [cell]);
  expect(isNumericColumn(rows, 0)).toBe(expected);
});

it.each([
  ['numbers by their value, and texts before or after them', ['', '9%', '10%', '$1,000', 'abc']],
  ['numbers by their value, even if a text begins with a number', ['9', '10', '100', '12 kg']],
  ['equal numbers as text', ['2', '2.0', '10', '1e1']],
])('sorts %s', (_, sorted) => expect(sorted.toReversed().sort(compareCells)).toEqual(sorted));

it.each([
  ['decimal commas', ['7,5', '1.204,50 €', '1.000', '2,125', '1.2.2024'], [7.5, 1204.5, 1000, 2.125, undefined]],
  ['decimal commas and a mistake', ['7,5', '1.204,50 €', '1.000', '12.50'], [7.5, 1204.5, 1000, 12.5]],
  ['decimal points', ['7.5', '$1,204.50', '1,000', '2.125'], [7.5, 1204.5, 1000, 2.125]],
  ['decimal points and a mistake', ['7.5', '$1,204.50', '1,000', '12,50'], [7.5, 1204.5, 1000, 12.5]],
])('reads the numbers of a column with %s', (_, cells, numbers) => {
  expect(sortKeys(cells).map(({ number }) => number)).toEqual(numbers);
});

it('compares only the beginning of long cells', () => {
  const long = ` ${'x'.repeat(8191)}`;
  expect(compareCells(`${long}a`, `${long}b`)).toBe(0);
});

it('sorts by one column, ascending, descending and then in the order of the file, which equal rows always keep', () => {
  const rows = [['b', '1', 'beyond'], ['a', '2'], ['c', '1'], ['d']];
  render(<DataTable model={{ headers: ['Name', 'Sum'], rows }} />);
  const inFile = [
    ['b', '1'],
    ['a', '2'],
    ['c', '1'],
    ['d', ''],
  ];
  expect(rowTexts()).toEqual(inFile);
  sortBy('Name');
  sortBy('Sum');
  expect(sortedColumns()).toEqual([null, 'ascending']);
  expect(names()).toBe('dbca');
  sortBy('Sum');
  expect(sortedColumns()).toEqual([null, 'descending']);
  expect(names()).toBe('abcd');
  sortBy('Sum');
  expect(sortedColumns()).toEqual([null, null]);
  expect(rowTexts()).toEqual(inFile);
});

it('sorts all rows before it leaves out some of them', () => {
  const rows = Array.from({ length: 2500 }, (_, index) => [String(index)]);
  render(<DataTable model={{ headers: ['Number'], rows }} />);
  sortBy('Number');
  sortBy('Number');
  const shown = rowTexts();
  expect([shown.length, shown[0], shown.at(-1)]).toEqual([2000, ['2499'], ['500']]);
  expect(screen.getByText('Showing the first 2000 of 2500 rows.')).toBeTruthy();
});

it('lets the last column fill the remaining space', () => {
  expect([estimateWidths(0, 600), estimateWidths(1, 600), estimateWidths(3, 200), estimateWidths(2, 0)]).toEqual([
    [],
    [599],
    [150, 150, 150],
    [150, 150],
  ]);
});

it('resizes a column with the keys and the mouse, without sorting and never below its minimum', () => {
  render(<DataTable model={{ headers: ['Name', 'Sum'], rows: [['a', '1']] }} />);
  const handle = screen.getAllByRole('separator')[0]!;
  const width = () => Number(handle.getAttribute('aria-valuenow'));
  for (let press = 0; press < 3; press++) fireEvent.keyDown(handle, { key: 'ArrowRight' });
  expect(width()).toBe(198);
  const drag = (by: number) => {
    fireEvent.mouseDown(handle, { clientX: 200 });
    fireEvent.mouseMove(document, { clientX: 200 + by });
    fireEvent.mouseUp(document, { clientX: 200 + by });
    fireEvent.click(handle);
  };
  drag(-128);
  expect(width()).toBe(70);
  fireEvent.keyDown(handle, { key: 'ArrowLeft' });
  expect(width()).toBe(60);
  drag(-500);
  expect(width()).toBe(60);
  expect(sortedColumns()).toEqual([null, null]);
});

import { readFileSync } from 'node:fs';
import { expect, it } from 'vitest';
import { cellToText, loadWorkbook } from './workbook';

const sales = readFileSync('test/fixtures/samples/sales.xlsx');

it('reads every worksheet, each as wide as its longest row', async () => {
  const { sheetNames, sheets } = await loadWorkbook(sales.toString('base64'));
  expect(sheetNames).toEqual(['Sales', 'Ragged', 'Empty']);
  expect(sheets[0]!.headers).toEqual(['Region', 'Amount', 'Date', 'Paid', 'Twice', 'Share']);
  expect(sheets[0]!.rows[0]).toEqual(['North', '1200.5', '2024-03-01', 'true', '2401', '0.25']);
  expect(sheets[0]!.rows.at(-1)).toEqual(['  padded  ', '', '14:30:00', '007', 'North!', '']);
  expect(new Set(sheets[1]!.rows.map(({ length }) => length))).toEqual(new Set([sheets[1]!.headers.length]));
  expect(sheets[2]).toEqual({ headers: [], rows: [] });
});

it('refuses a workbook that was cut short', async () => {
  await expect(loadWorkbook(sales.subarray(0, 3000).toString('base64'))).rejects.toThrow();
});

it('shows the time of a cell that has no day, although it comes back a little short', () => {
  expect(cellToText(new Date('1899-12-30T14:29:59.999Z'))).toBe('14:30:00');
});

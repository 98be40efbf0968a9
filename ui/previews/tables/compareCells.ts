// Compares cells: numbers by their value, however they are written, and everything else as text.
import type { TableModel } from './tableModel';

/** Only this many UTF-16 code units of a cell are compared. */
const COMPARE_TEXT_LIMIT = 8192;

const collator = new Intl.Collator();

/**
 * Also without the letters of currencies such as R$ and the apostrophes of Swiss amounts, such as 1'204.50, and with an
 * ordinary minus sign.
 */
const withoutUnits = (text: string): string =>
  text.replace(/\p{Lu}{0,3}\p{Sc}|[%\s]+|['’](?=\d{3})/gu, '').replace('−', '-');

/**
 * Finds the decimal mark of "12,50", "0.125" and "1,204.50". In "1,204" and "1.204", the mark may also separate
 * thousands.
 */
const DECIMAL_MARK = /^[-+]?(?![1-9]\d{0,2}[.,]\d{3}$)(?:[\d.]*(?=,)|[\d,]*(?=\.))([.,])\d+$/;

const decimalMark = (digits: string): string | undefined => DECIMAL_MARK.exec(digits)?.[1];

/** Returns the number in a cell, without its currency, percent sign and grouping. */
export function parseNumeric(text: string, hasDecimalComma = false): number | undefined {
  const digits = withoutUnits(text);
  const mark = decimalMark(digits) ?? (hasDecimalComma ? ',' : '.');
  const literal = mark === ',' ? digits.replace(/\.(?=\d{3}\b)/g, '').replace(',', '.') : digits.replaceAll(',', '');
  const number = literal === '' ? Number.NaN : Number(literal);
  return Number.isFinite(number) ? number : undefined;
}

/** The parts of a cell that a comparison needs. For a sorted column, they are calculated once for each cell. */
export interface SortKey {
  text: string;
  number: number | undefined;
}

/**
 * The cells belong to the same column. Its decimal marks show how to read a number such as "1,204". If some of them are
 * mistakes, the majority decides.
 */
export function sortKeys(cells: readonly string[]): SortKey[] {
  const texts = cells.map((cell) => cell.slice(0, COMPARE_TEXT_LIMIT).trim());
  const marks = texts.map((text) => decimalMark(withoutUnits(text))).filter((mark) => mark !== undefined);
  const hasDecimalComma = marks.filter((mark) => mark === ',').length > marks.length / 2;
  return texts.map((text) => ({ text, number: parseNumeric(text, hasDecimalComma) }));
}

/** Puts text before or after all numbers. Otherwise, text between the numbers would break up their order. */
const compareWithNumbers = (text: string): number => (collator.compare(text, '0') < 0 ? -1 : 1);

export function compareKeys(a: SortKey, b: SortKey): number {
  if (a.text === b.text) return 0;
  if (a.number === undefined && b.number === undefined) return collator.compare(a.text, b.text);
  if (a.number === undefined) return compareWithNumbers(a.text);
  if (b.number === undefined) return -compareWithNumbers(b.text);
  return a.number - b.number || collator.compare(a.text, b.text);
}

export function compareCells(a: string, b: string): number {
  const [one, other] = sortKeys([a, b]);
  return compareKeys(one!, other!);
}

/** Whether most cells of a column contain amounts. Numbers with leading zeros are codes, such as postcodes. */
export function isNumericColumn(rows: TableModel['rows'], column: number): boolean {
  // The first rows are enough to tell.
  const keys = sortKeys(rows.slice(0, 100).map((cells) => cells[column] ?? ''));
  const amounts = keys.filter(({ text, number }) => number !== undefined && !/^0\d/.test(text));
  return amounts.length > keys.filter(({ text }) => text !== '').length / 2;
}

// The order of cells: numbers by their value, however they are written, and everything else as text.

/** Only so much of a cell, in UTF-16 code units, takes part in a comparison. */
const COMPARE_TEXT_LIMIT = 8192;

const collator = new Intl.Collator();

/** The number that a cell shows, with its currency, percent sign and grouping taken away. */
export function parseNumeric(text: string): number | undefined {
  const literal = text.replace(/[$,%\s]+/g, '');
  const number = literal === '' ? Number.NaN : Number(literal);
  return Number.isFinite(number) ? number : undefined;
}

/** What a comparison needs of a cell. A column that is sorted makes it once for each of its cells. */
export interface SortKey {
  text: string;
  number: number | undefined;
}

export function sortKey(cell: string): SortKey {
  const text = cell.slice(0, COMPARE_TEXT_LIMIT).trim();
  return { text, number: parseNumeric(text) };
}

/** A text stands before all numbers or after them all. Between them, it would part them from their order. */
const compareWithNumbers = (text: string): number => (collator.compare(text, '0') < 0 ? -1 : 1);

export function compareKeys(a: SortKey, b: SortKey): number {
  if (a.text === b.text) return 0;
  if (a.number === undefined && b.number === undefined) return collator.compare(a.text, b.text);
  if (a.number === undefined) return compareWithNumbers(a.text);
  if (b.number === undefined) return -compareWithNumbers(b.text);
  return a.number - b.number || collator.compare(a.text, b.text);
}

export const compareCells = (a: string, b: string): number => compareKeys(sortKey(a), sortKey(b));

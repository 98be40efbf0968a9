// Reads the worksheets of a workbook as tables.
import { bytesFromBase64 } from '../bytes';
import type { CellValue, Worksheet } from './readWorkbook';
import { MAX_COLUMNS, type TableModel } from './tableModel';

export interface Workbook {
  sheetNames: readonly string[];
  /** One for each name, in the same order. Undefined if the sheet is too large to be shown. */
  sheets: readonly (TableModel | undefined)[];
}

/**
 * Every row becomes as wide as the widest one, so a single cell far to the right of a long table would need gigabytes
 * of memory.
 */
const MAX_CELLS = 50_000_000;

const cellToText = (value: CellValue | undefined): string =>
  value instanceof Date ? value.toISOString().slice(0, 10) : String(value ?? '');

const rectangularize = (row: readonly string[], width: number): readonly string[] =>
  row.length === width ? row : Array.from({ length: width }, (_, column) => row[column] ?? '');

/** The first row contains the headers. */
function rowsToModel(rows: Worksheet['rows']): TableModel | undefined {
  if (rows.length === 0) return { headers: [], rows: [] };
  // Neither of these visits missing rows.
  const width = rows.reduce((widest, row) => Math.max(widest, row.length), 1);
  const cells = rows.reduce((sum) => sum + width, 0);
  if (width > MAX_COLUMNS || cells > MAX_CELLS) return undefined;
  const empty = rectangularize([], width);
  // `Array.from` also visits missing rows and cells.
  const [headers = empty, ...others] = Array.from(rows, (row) =>
    row ? rectangularize(Array.from(row, cellToText), width) : empty,
  );
  return { headers, rows: others };
}

/** Rejects if the bytes aren't a workbook. */
export async function loadWorkbook(base64: string): Promise<Workbook> {
  const { readWorkbook } = await import('./readWorkbook');
  const worksheets = await readWorkbook(bytesFromBase64(base64));
  return {
    sheetNames: worksheets.map(({ name }) => name),
    sheets: worksheets.map(({ rows }) => rowsToModel(rows)),
  };
}

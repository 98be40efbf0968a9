// The worksheets of a workbook as tables.
import { bytesFromBase64 } from '../bytes';
import type { TableModel } from './tableModel';

type CellValue = string | number | boolean | Date | null;

export interface Workbook {
  sheetNames: readonly string[];
  /** One for each name. */
  sheets: readonly TableModel[];
}

/** The day on which workbooks put a time that has none. */
const TIME_ONLY_DAY = '1899-12-30';

function dateToText(date: Date): string {
  const day = date.toISOString().slice(0, 10);
  if (day !== TIME_ONLY_DAY) return day;
  // A time is kept as a share of its day, and may come back a millisecond short.
  return new Date(Math.round(date.getTime() / 1000) * 1000).toISOString().slice(11, 19);
}

export const cellToText = (value: CellValue): string =>
  value instanceof Date ? dateToText(value) : String(value ?? '');

const rectangularize = (row: readonly string[], width: number): readonly string[] =>
  row.length === width ? row : Array.from({ length: width }, (_, column) => row[column] ?? '');

/** The first row holds the headers. */
export function rowsToModel(rows: readonly (readonly CellValue[])[]): TableModel {
  const width = rows.reduce((widest, row) => Math.max(widest, row.length), 1);
  const [headers = [], ...others] = rows.map((row) => rectangularize(row.map(cellToText), width));
  return { headers, rows: others };
}

/** Fails when the bytes are no workbook. */
export async function loadWorkbook(base64: string): Promise<Workbook> {
  const { default: readWorkbook } = await import('read-excel-file/browser');
  const worksheets = await readWorkbook(bytesFromBase64(base64).buffer, { trim: false });
  return {
    sheetNames: worksheets.map(({ sheet }) => sheet),
    sheets: worksheets.map(({ data }) => rowsToModel(data)),
  };
}

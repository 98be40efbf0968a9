// Separated values as a table.
import Papa from 'papaparse';
import type { TableModel } from './tableModel';

interface CsvOptions {
  /** Without one, the text tells which it is. */
  delimiter: string;
}

// An empty last line would count as a row with a single column where the delimiter is guessed.
const parse = (text: string, config: Papa.ParseConfig) =>
  Papa.parse<string[]>(text, { skipEmptyLines: true, ...config });

/** The records of the text, each a list of its fields. */
function readRecords(text: string, delimiter: string): string[][] {
  const { data, errors, meta } = parse(text, { delimiter });
  // A quote that is never closed swallows all rows after it. Between tabs a quote is often no more than a character,
  // and swallows those up to the next one.
  const isSwallowing = errors.some(
    ({ code }) => code === 'MissingQuotes' || (code === 'InvalidQuotes' && meta.delimiter === '\t'),
  );
  if (!isSwallowing) return data;
  const chosen = delimiter || parse(text.replaceAll('"', ''), { preview: 1 }).meta.delimiter;
  return parse(text, { delimiter: chosen, fastMode: true }).data;
}

export function csvToTable(text: string, { delimiter }: CsvOptions): TableModel {
  const [headers = [], ...rows] = readRecords(text, delimiter);
  return { headers, rows };
}

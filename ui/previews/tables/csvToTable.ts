// Parses separated values into a table.
import Papa from 'papaparse';
import type { TableModel } from './tableModel';

interface CsvOptions {
  /** If this is empty, the delimiter is guessed from the text. */
  delimiter: string;
}

/** Spreadsheets also read the delimiter from a line before the data. */
const DELIMITER_LINE = /^\uFEFF?("?)sep=(.)\1(?:[\r\n]+|$)/i;

// When the delimiter is guessed, an empty last line would count as a row with a single column.
const parse = (text: string, config: Papa.ParseConfig) =>
  Papa.parse<string[]>(text, { skipEmptyLines: true, ...config });

/** Returns the records of the text, each as a list of its fields. */
function readRecords(text: string, delimiter: string): string[][] {
  const { data, errors, meta } = parse(text, { delimiter });
  // A quote that is never closed swallows all rows after it. In tab-separated text, a quote is often an ordinary
  // character, and would swallow everything up to the next one.
  const isSwallowing = errors.some(
    ({ code }) => code === 'MissingQuotes' || (code === 'InvalidQuotes' && meta.delimiter === '\t'),
  );
  if (!isSwallowing) return data;
  const chosen = delimiter || parse(text.replaceAll('"', ''), { preview: 1 }).meta.delimiter;
  return parse(text, { delimiter: chosen, fastMode: true }).data;
}

export function csvToTable(text: string, { delimiter }: CsvOptions): TableModel {
  const [line = '', , chosen = delimiter] = DELIMITER_LINE.exec(text) ?? [];
  // The parser expects the same line breaks in the whole text, but other programs may have added lines to it.
  const data = text.slice(line.length).replace(/\r\n?/g, '\n');
  const [headers = [], ...rows] = readRecords(data, chosen);
  return { headers, rows };
}

// Parses separated values into a table.
import Papa from 'papaparse';
import type { TableModel } from './tableModel';

interface CsvOptions {
  /** If this is empty, the delimiter is guessed from the text. */
  delimiter: string;
}

/** If one row is extremely long, all others would get thousands of empty cells, which would block the window. */
const MAX_COLUMNS_WITHOUT_HEADER = 100;

/** Spreadsheets also read the delimiter from a line before the data. */
const DELIMITER_LINE = /^\uFEFF?("?)sep=(.)\1(?:[\r\n]+|$)/i;

/** The first one is used if none of them fits. */
const DELIMITERS = [',', ';', '\t', '|'];
/** Matches the beginning of a decimal comma's field, up to the comma. The line has another delimiter beside the field. */
const BEFORE_DECIMAL_COMMA = /(?:(?<=[;|\t])|^(?=.*[;|\t]))([^,;|\t\n]*\d),(?=\d\d?\b[^,;|\t\n]*(?:[;|\t]|$))/gm;
/** Only this much of the text is examined to guess the delimiter. */
const SAMPLE_CHARS = 100_000;

const parse = (text: string, config: Papa.ParseConfig) =>
  Papa.parse<string[]>(text, { skipEmptyLines: true, ...config });

/**
 * Returns the delimiter that splits the most rows into the same number of fields. Lines above the table may contain any
 * of them.
 */
function guessDelimiter(text: string): string {
  // Decimal commas would look like delimiters.
  const sample = text.slice(0, SAMPLE_CHARS).replace(BEFORE_DECIMAL_COMMA, '$1');
  const scores = DELIMITERS.map((delimiter) => {
    const rows = parse(sample, { delimiter }).data;
    const counts = new Map<number, number>();
    for (const { length } of rows) if (length > 1) counts.set(length, (counts.get(length) ?? 0) + 1);
    // Compare shares, because a wrong delimiter can turn each line of a quoted field into a row. If two shares are equal,
    // the delimiter with more fields wins. Numbers and names can contain a comma, so one in each field isn't enough.
    const handicap = delimiter === ',' ? 2 : 0;
    return Math.max(0, ...[...counts].map(([width, count]) => count / rows.length + (width - handicap) / 1e6));
  });
  return DELIMITERS[scores.indexOf(Math.max(...scores))]!;
}

/** Returns the records of the text, each as a list of its fields. */
function readRecords(text: string, delimiter: string): string[][] {
  const { data, errors, meta } = parse(text, { delimiter: delimiter || guessDelimiter(text) });
  // A quote that is never closed swallows all rows after it. In tab-separated text, a quote is often an ordinary
  // character, and would swallow everything up to the next one.
  const isSwallowing = errors.some(
    ({ code }) => code === 'MissingQuotes' || (code === 'InvalidQuotes' && meta.delimiter === '\t'),
  );
  if (!isSwallowing) return data;
  const chosen = delimiter || guessDelimiter(text.replaceAll('"', ''));
  return parse(text, { delimiter: chosen, fastMode: true }).data;
}

export function csvToTable(text: string, { delimiter }: CsvOptions): TableModel {
  const [line = '', , chosen = delimiter] = DELIMITER_LINE.exec(text) ?? [];
  // The parser expects the same line breaks in the whole text, but other programs may have added lines to it.
  const data = text.slice(line.length).replace(/\r\n?/g, '\n');
  const [headers = [], ...rows] = readRecords(data, chosen);
  // Many exports begin with a title, which has fewer fields than the table below it.
  const widest = rows.reduce((most, row) => Math.max(most, row.findLastIndex(Boolean) + 1), 0);
  const width = Math.max(headers.length, Math.min(widest, MAX_COLUMNS_WITHOUT_HEADER));
  return { headers: Array.from({ length: width }, (_, column) => headers[column] ?? ''), rows };
}

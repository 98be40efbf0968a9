// Rewrites JSON files of other programs without changing their numbers. JavaScript would round an 18-digit id, for
// example. Numbers that it would write differently are therefore kept as marked strings between reading and writing.
import { randomUUID } from 'node:crypto';

const MARK = randomUUID();
const STRING_OR_NUMBER = /"[^"\\]*(?:\\.[^"\\]*)*"|-?\d[\d.eE+-]*/g;
const MARKED_NUMBER = new RegExp(`"${MARK}([^"]+)"`, 'g');

/** Only pass the result to `stringifyExact`, because some of its numbers are marked strings. */
export const parseExact = (json: string): unknown =>
  JSON.parse(
    json.replace(STRING_OR_NUMBER, (token) =>
      token.startsWith('"') || String(Number(token)) === token ? token : `"${MARK}${token}"`,
    ),
  );

export const stringifyExact = (document: unknown, indent?: number): string =>
  JSON.stringify(document, null, indent).replace(MARKED_NUMBER, '$1');

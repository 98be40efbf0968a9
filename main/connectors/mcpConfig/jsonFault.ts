// Describes a JSON syntax error and its position without quoting the text. The parser's own message quotes the text
// around the error, which may be a token whose quotation marks are missing.
import { errorMessage } from '@/main/core/errors';

const BYTE_ORDER_MARK = '\uFEFF';
const UNEXPECTED_END = 'Unexpected end of JSON input';
/** Matches messages that end with a position. These don't quote the text, unlike all others. */
const POSITIONED = /^([^"]+?)(?: in JSON)? at position (\d+)(?: \(line \d+ column \d+\))?$/;

function parserMessage(text: string): string | undefined {
  try {
    JSON.parse(text);
    return undefined;
  } catch (error) {
    return errorMessage(error);
  }
}

export function describeJsonFault(text: string): string {
  if (text.startsWith(BYTE_ORDER_MARK)) return 'The file starts with a byte-order mark';
  const message = parserMessage(text) ?? '';
  if (message === UNEXPECTED_END) return message;
  const [, kind = 'Unexpected character', position] = POSITIONED.exec(message) ?? [];
  const lines = text.slice(0, position === undefined ? findUnexpectedCharacter(text) : Number(position)).split('\n');
  return `${kind} at line ${lines.length}, column ${lines.at(-1)!.length + 1}`;
}

/**
 * The parser reports no position for an unexpected character. Its position is the end of the shortest prefix with that
 * error.
 */
function findUnexpectedCharacter(text: string): number {
  let [valid, invalid] = [0, text.length];
  while (invalid - valid > 1) {
    const middle = (valid + invalid) >> 1;
    const message = parserMessage(text.slice(0, middle));
    if (message === undefined || message === UNEXPECTED_END || POSITIONED.test(message)) valid = middle;
    else invalid = middle;
  }
  return valid;
}

// Says what is wrong with a JSON text and where, without any of the text: the parser's own message quotes the
// neighbourhood of the fault, and that may be a token whose quotes were forgotten.
import { errorMessage } from '@/main/core/errors';

const BYTE_ORDER_MARK = '\uFEFF';
const UNEXPECTED_END = 'Unexpected end of JSON input';
/** The messages that name a position quote nothing; those that quote the text end otherwise. */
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
  if (text.startsWith(BYTE_ORDER_MARK)) return 'The file begins with a byte-order mark';
  const message = parserMessage(text) ?? '';
  if (message === UNEXPECTED_END) return message;
  const [, kind = 'Unexpected character', position] = POSITIONED.exec(message) ?? [];
  const lines = text.slice(0, position === undefined ? findUnexpectedCharacter(text) : Number(position)).split('\n');
  return `${kind} at line ${lines.length}, column ${lines.at(-1)!.length + 1}`;
}

/** For this fault the parser names no position. It is the end of the shortest beginning that has the fault too. */
function findUnexpectedCharacter(text: string): number {
  let [sound, faulty] = [0, text.length];
  while (faulty - sound > 1) {
    const middle = (sound + faulty) >> 1;
    const message = parserMessage(text.slice(0, middle));
    if (message === undefined || message === UNEXPECTED_END || POSITIONED.test(message)) sound = middle;
    else faulty = middle;
  }
  return sound;
}

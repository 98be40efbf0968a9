// Describes a JSON syntax error and its position without quoting the text. The parser's own message quotes the text
// around the error, which may be a token whose quotation marks are missing.
import { errorMessage } from '@/main/core/errors';

const BYTE_ORDER_MARK = '\uFEFF';
const UNEXPECTED_END = 'Unexpected end of JSON input';
/** Matches messages that end with a position. These don't quote the text, unlike all others. */
const POSITIONED = /^([^"]+?)(?: in JSON)? at position (\d+)(?: \(line \d+ column \d+\))?$/;

/** Web pages and word processors add these, and nobody sees what is wrong with them. */
const PASTED_CHARACTERS = [
  [/[“”„«»‘’‚]/, 'Typographic quotation mark instead of a straight one'],
  [/[^\S \t\r\n]/, 'Special space instead of an ordinary one'],
  [/\//, 'Comment, which JSON does not allow,'],
] as const;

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
  const index = position === undefined ? findUnexpectedCharacter(text) : Number(position);
  const [, name = kind] = PASTED_CHARACTERS.find(([characters]) => characters.test(text.charAt(index))) ?? [];
  const lines = text.slice(0, index).split('\n');
  return `${name} at line ${lines.length}, column ${lines.at(-1)!.length + 1}`;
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

/** Matches all texts, but captures something only after the name of an object. */
const TEXT_OR_BRACE = /"[^"\\]*(?:\\.[^"\\]*)*"(?=(\s*:\s*\{)?)|[{}]/g;

/**
 * People paste a second "mcpServers" or "env" below the first one, or a server that they already have. The parser keeps
 * only the last of several objects with the same name, so saving would delete the others and their secrets. Other
 * members may be repeated, because some people write comments as "//".
 */
export function describeRepeatedName(json: string): string | undefined {
  const lineAt = (index: number) => json.slice(0, index).split('\n').length;
  const objects: Map<string, number>[] = [];
  for (const { 0: token, 1: isName, index } of json.matchAll(TEXT_OR_BRACE)) {
    if (token === '{') objects.push(new Map());
    else if (token === '}') objects.pop();
    else if (isName) {
      const first = objects.at(-1)!.get(token);
      if (first !== undefined) {
        return `${token} occurs twice, on lines ${lineAt(first)} and ${lineAt(index)}. Only the last one counts, so combine them or remove one.`;
      }
      objects.at(-1)!.set(token, index);
    }
  }
  return undefined;
}

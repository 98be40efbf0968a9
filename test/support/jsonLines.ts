// Reads the record that a double keeps of what it was sent.
import { existsSync, readFileSync } from 'node:fs';

/** Empty before the first line; a line that is still being written is left for the next reading. */
export function readJsonLines<T>(file: string): T[] {
  const lines = existsSync(file) ? readFileSync(file, 'utf8').split('\n').slice(0, -1) : [];
  return lines.map((line) => JSON.parse(line) as T);
}

// Reads the record that a double keeps of its requests.
import { existsSync, readFileSync } from 'node:fs';

/** Returns an empty list if there is no line yet. Ignores a last line that is still being written. */
export function readJsonLines<T>(file: string): T[] {
  const lines = existsSync(file) ? readFileSync(file, 'utf8').split('\n').slice(0, -1) : [];
  return lines.map((line) => JSON.parse(line) as T);
}

// What the page keeps for the next page, checked on its way back. It lasts for good, or with `sessionStorage` only as long
// as the window. A key in the local storage that belongs to a session ends with a colon and its id, and goes with it.
import type { z } from 'zod';

export function readStored<Value>(
  key: string,
  schema: z.ZodType<Value>,
  storage: Storage = localStorage,
): Value | undefined {
  try {
    return schema.parse(JSON.parse(storage.getItem(key) ?? ''));
  } catch {
    return undefined;
  }
}

/** Without a value, nothing is kept. */
export function keepStored(key: string, value: object | number | undefined, storage: Storage = localStorage): void {
  try {
    if (value) storage.setItem(key, JSON.stringify(value));
    else storage.removeItem(key);
  } catch {
    // There is no room: what was stored last is better than nothing.
  }
}

const idInKey = (key: string): string => key.slice(key.indexOf(':') + 1);

/** The ids that start with `beginning`. An id with several keys is listed several times. */
export const storedIds = (beginning: string): readonly string[] =>
  Object.keys(localStorage).flatMap((key) => (idInKey(key).startsWith(beginning) ? idInKey(key) : []));

export function forgetStoredOf(sessionIds: readonly string[]): void {
  const gone = new Set(sessionIds);
  for (const key of Object.keys(localStorage)) if (gone.has(idInKey(key))) localStorage.removeItem(key);
}

// Values that the page stores and validates when it reads them back after a reload: in `localStorage` permanently, in
// `sessionStorage` until the window closes. In `localStorage`, a key that belongs to a session ends with a colon and
// the session's id, and is removed together with the session.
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

/** Without a value, the stored one is removed. */
export function keepStored(
  key: string,
  value: object | number | string | undefined,
  storage: Storage = localStorage,
): void {
  try {
    if (value) storage.setItem(key, JSON.stringify(value));
    else storage.removeItem(key);
  } catch {
    // The storage is full. The previous value stays, which is better than none.
  }
}

const idInKey = (key: string): string => key.slice(key.indexOf(':') + 1);

export function forgetStoredOf(sessionIds: readonly string[]): void {
  const gone = new Set(sessionIds);
  for (const key of Object.keys(localStorage)) if (gone.has(idInKey(key))) localStorage.removeItem(key);
}

// What the page keeps in its local storage for the next page, checked on its way back. A key of a session ends with a colon
// and its id, and goes with it.
import type { z } from 'zod';

export function readStored<Value>(key: string, schema: z.ZodType<Value>): Value | undefined {
  try {
    return schema.parse(JSON.parse(localStorage.getItem(key) ?? ''));
  } catch {
    return undefined;
  }
}

/** Without a value, nothing is kept. */
export function keepStored(key: string, value: object | number | undefined): void {
  try {
    if (value) localStorage.setItem(key, JSON.stringify(value));
    else localStorage.removeItem(key);
  } catch {
    // There is no room: what was stored last is better than nothing.
  }
}

export function forgetStoredOf(sessionIds: readonly string[]): void {
  const gone = new Set(sessionIds);
  for (const key of Object.keys(localStorage))
    if (gone.has(key.slice(key.indexOf(':') + 1))) localStorage.removeItem(key);
}

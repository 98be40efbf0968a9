// What the page keeps in its local storage for the next page, checked on its way back.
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

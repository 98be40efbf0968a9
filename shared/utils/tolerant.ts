// Schemas for data from other programs. Invalid fields are dropped, and the rest is kept.
import { z } from 'zod';

/** Far deeper than any message needs, but not deep enough for a stack overflow when the value is copied or written. */
export const MAX_JSON_DEPTH = 256;

export function isTooDeep(value: unknown, room = MAX_JSON_DEPTH): boolean {
  if (typeof value !== 'object' || value === null) return false;
  if (room === 0) return true;
  if (Array.isArray(value)) return value.some((item) => isTooDeep(item, room - 1));
  // Don't use `Object.values`: every line of a log is checked here, and creating the lists would take three times as
  // long.
  for (const key in value) if (isTooDeep((value as Record<string, unknown>)[key], room - 1)) return true;
  return false;
}

/** Treats an invalid field as missing. */
export const ifUsable = <T extends z.ZodType>(schema: T) => schema.optional().catch(undefined);

/** Drops the invalid items of a list. */
export const usableItems = <T extends z.ZodType>(schema: T) =>
  z.array(z.unknown()).transform((items) =>
    items.flatMap((item) => {
      const parsed = schema.safeParse(item);
      return parsed.success ? [parsed.data] : [];
    }),
  );

/** A record that keeps unknown fields, and omits the keys of dropped ones. */
export const openRecord = <Shape extends z.ZodRawShape>(shape: Shape) =>
  z.looseObject(shape).overwrite((record) => {
    for (const key in record) if (record[key] === undefined) delete record[key];
    return record;
  });

export const optionalText = ifUsable(z.string());
export const optionalNumber = ifUsable(z.number());

/** A record with any content, except one that is nested too deeply. */
export const anyRecord = z.record(z.string(), z.unknown()).refine((record) => !isTooDeep(record));

/** A string that is safe to look up in a plain object. "constructor", for example, would find an inherited property. */
export const lookupKey = z.string().refine((key) => key !== '' && !(key in Object.prototype));

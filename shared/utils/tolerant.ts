// Schemas for what another program wrote: an unusable member is dropped, and the rest is kept.
import { z } from 'zod';

/** Far more than any message needs, and far less than what overflows the stack of whoever copies or writes it. */
export const MAX_JSON_DEPTH = 256;

export function isTooDeep(value: unknown, room = MAX_JSON_DEPTH): boolean {
  if (typeof value !== 'object' || value === null) return false;
  return room === 0 || Object.values(value).some((member) => isTooDeep(member, room - 1));
}

/** A member that counts as absent when it is unusable. */
export const ifUsable = <T extends z.ZodType>(schema: T) => schema.optional().catch(undefined);

/** A list without its unusable items. */
export const usableItems = <T extends z.ZodType>(schema: T) =>
  z.array(z.unknown()).transform((items) =>
    items.flatMap((item) => {
      const parsed = schema.safeParse(item);
      return parsed.success ? [parsed.data] : [];
    }),
  );

/** A record that keeps the members that nobody named, and has no key for those that were dropped. */
export const openRecord = <Shape extends z.ZodRawShape>(shape: Shape) =>
  z.looseObject(shape).overwrite((record) => {
    for (const key in record) if (record[key] === undefined) delete record[key];
    return record;
  });

export const optionalText = ifUsable(z.string());
export const optionalNumber = ifUsable(z.number());

/** A record of any content. */
export const anyRecord = z.record(z.string(), z.unknown()).refine((record) => !isTooDeep(record));

/** A text by which something may be looked up in a plain object, where "constructor" would find what nobody put there. */
export const lookupKey = z.string().refine((key) => key !== '' && !(key in Object.prototype));

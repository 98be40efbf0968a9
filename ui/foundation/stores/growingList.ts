// An immutable list that can only grow. Its versions share their items, so that adding one costs the same however long
// the list is.

export interface GrowingList<T> {
  /** Also contains items that later versions added: only the first `length` items belong to this version. */
  readonly all: readonly T[];
  readonly length: number;
}

export const growingList = <T>(items: readonly T[] = []): GrowingList<T> => ({ all: [...items], length: items.length });

export function grown<T>({ all, length }: GrowingList<T>, added: readonly T[]): GrowingList<T> {
  // If another version has already been derived from this one, it owns the shared array, so the items are copied.
  const items = all.length === length ? (all as T[]) : all.slice(0, length);
  for (const item of added) items.push(item);
  return { all: items, length: items.length };
}

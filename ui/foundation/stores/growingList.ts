// An immutable list that only gets longer. Its versions share their items, so that one more costs the same however many
// there are.

export interface GrowingList<T> {
  /** Also holds what later versions added: only the first `length` items are this one's. */
  readonly all: readonly T[];
  readonly length: number;
}

export const growingList = <T>(items: readonly T[] = []): GrowingList<T> => ({ all: [...items], length: items.length });

export function grown<T>({ all, length }: GrowingList<T>, added: readonly T[]): GrowingList<T> {
  // Somebody else went on from the same version: that line of versions keeps the items.
  const items = all.length === length ? (all as T[]) : all.slice(0, length);
  for (const item of added) items.push(item);
  return { all: items, length: items.length };
}

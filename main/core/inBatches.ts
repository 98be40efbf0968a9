// Limits how much work runs at the same time.

/** Does the same work for many items, a few at a time. The results are in the order of the items. */
export async function inBatches<T, R>(size: number, items: readonly T[], work: (item: T) => Promise<R>): Promise<R[]> {
  const results: R[] = [];
  for (let start = 0; start < items.length; start += size) {
    results.push(...(await Promise.all(items.slice(start, start + size).map(work))));
  }
  return results;
}

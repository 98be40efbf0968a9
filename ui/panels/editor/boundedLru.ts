// A bounded cache in a map, which keeps its entries in the order in which they were written.

/** Writes an entry as the newest. Beyond the limit the oldest one goes, and its key is given. */
export function boundedLruInsert<K, V>(map: Map<K, V>, key: K, value: V, maxEntries: number): K | undefined {
  const isFull = !map.delete(key) && map.size >= maxEntries;
  const [oldest] = isFull ? map.keys() : [];
  if (oldest !== undefined) map.delete(oldest);
  map.set(key, value);
  return oldest;
}

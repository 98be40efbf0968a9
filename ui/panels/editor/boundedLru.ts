// Uses a map as a bounded cache. A map keeps its entries in the order in which they were added.

/** Adds an entry as the newest one. If the map is full, removes the oldest entry and returns its key. */
export function boundedLruInsert<K, V>(map: Map<K, V>, key: K, value: V, maxEntries: number): K | undefined {
  const isFull = !map.delete(key) && map.size >= maxEntries;
  const [oldest] = isFull ? map.keys() : [];
  if (oldest !== undefined) map.delete(oldest);
  map.set(key, value);
  return oldest;
}

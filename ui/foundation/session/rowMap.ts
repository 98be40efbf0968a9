// An immutable map from ids to records that shares almost all of its data with the previous version. In a conversation
// of thousands of messages, a streamed word copies a few dozen slots instead of the whole map.

const CHUNK_BITS = 6;
const CHUNK_MASK = (1 << CHUNK_BITS) - 1;

/** The slot of each id. All versions share one index, which only grows; the contents of a version are in its chunks. */
interface Index {
  slots: Map<string, number>;
  ids: string[];
}

type Chunk<T> = readonly (T | undefined)[];

export class RowMap<T> {
  private constructor(
    private readonly index: Index,
    private readonly chunks: readonly Chunk<T>[],
    readonly size: number,
  ) {}

  /** If an id occurs twice, the later entry wins, at the position of the first. */
  static of<T>(entries: Iterable<readonly [string, T]> = []): RowMap<T> {
    const index: Index = { slots: new Map(), ids: [] };
    const chunks: T[][] = [];
    for (const [id, row] of entries) {
      const slot = slotOf(index, id);
      (chunks[slot >> CHUNK_BITS] ??= [])[slot & CHUNK_MASK] = row;
    }
    return new RowMap(index, chunks, index.ids.length);
  }

  get(id: string): T | undefined {
    const slot = this.index.slots.get(id);
    return slot === undefined ? undefined : this.chunks[slot >> CHUNK_BITS]?.[slot & CHUNK_MASK];
  }

  has(id: string): boolean {
    return this.get(id) !== undefined;
  }

  with(id: string, row: T): RowMap<T> {
    if (this.chunks.length === 0) return RowMap.of([[id, row]]);
    const before = this.get(id);
    if (before === row) return this;
    return new RowMap(
      this.index,
      this.replaceSlot(slotOf(this.index, id), row),
      this.size + (before === undefined ? 1 : 0),
    );
  }

  without(ids: Iterable<string>): RowMap<T> {
    const removed = new Set(ids);
    const kept = [...this.entries()].filter(([id]) => !removed.has(id));
    return kept.length === this.size ? this : RowMap.of(kept);
  }

  /** In the order in which the ids were added. */
  *entries(): Generator<readonly [string, T]> {
    for (const [slot, id] of this.index.ids.entries()) {
      const row = this.chunks[slot >> CHUNK_BITS]?.[slot & CHUNK_MASK];
      if (row !== undefined) yield [id, row];
    }
  }

  *keys(): Generator<string> {
    for (const [id] of this.entries()) yield id;
  }

  *values(): Generator<T> {
    for (const [, row] of this.entries()) yield row;
  }

  /**
   * The ids whose records differ between two versions. For consecutive versions, only the changed chunk is searched.
   */
  changedIds(before: RowMap<T>): string[] {
    if (this === before) return [];
    if (this.index !== before.index) {
      return [...new Set([...before.keys(), ...this.keys()])].filter((id) => this.get(id) !== before.get(id));
    }
    const changed: string[] = [];
    for (let chunk = 0; chunk < Math.max(this.chunks.length, before.chunks.length); chunk++) {
      const [now, then] = [this.chunks[chunk], before.chunks[chunk]];
      if (now === then) continue;
      for (let place = 0; place <= CHUNK_MASK; place++) {
        if (now?.[place] !== then?.[place]) changed.push(this.index.ids[(chunk << CHUNK_BITS) | place]!);
      }
    }
    return changed;
  }

  private replaceSlot(slot: number, row: T): Chunk<T>[] {
    const chunks = [...this.chunks];
    const chunk = [...(chunks[slot >> CHUNK_BITS] ?? [])];
    chunk[slot & CHUNK_MASK] = row;
    chunks[slot >> CHUNK_BITS] = chunk;
    return chunks;
  }
}

function slotOf({ slots, ids }: Index, id: string): number {
  const known = slots.get(id);
  if (known !== undefined) return known;
  slots.set(id, ids.length);
  return ids.push(id) - 1;
}

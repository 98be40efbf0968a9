// What the lists show of each session, and the index that contains it.
import { isDeepStrictEqual } from 'node:util';
import type { Session, SessionMeta } from '@/shared/types/session';
import { LISTED_FIELDS } from '@/shared/types/storedSession';
import { timestampMs } from '@/shared/utils/timestamps';

/**
 * Leaves out keys without a value. JSON has no undefined, and encoding it for thousands of sessions would cost the page
 * more than the rest of the list.
 */
export const toMeta = (session: Session): SessionMeta =>
  Object.fromEntries(
    LISTED_FIELDS.flatMap((key) => (session[key] === undefined ? [] : [[key, session[key]]])),
  ) as unknown as SessionMeta;

/** These fields change often during a turn, so a change in them alone doesn't update the lists. */
const withoutProgress = (meta: SessionMeta) => ({ ...meta, updatedAt: undefined, usage: undefined });

/** The metadata of every session, with the latest activity first. */
export class MetaIndex {
  private entries: { meta: SessionMeta; time: number }[] = [];

  /** `onChange` is called whenever lists have something new to show. */
  constructor(private readonly onChange: () => void) {}

  /** Replaces the session's entry, or adds one. */
  updateIndexEntry(meta: SessionMeta): void {
    const entry = { meta, time: timestampMs(meta.updatedAt) };
    const index = this.entries.findIndex((other) => other.meta.id === meta.id);
    const before = this.entries[index]?.meta;
    if (index < 0) this.entries.push(entry);
    else this.entries[index] = entry;
    this.sort();
    if (!before || !isDeepStrictEqual(withoutProgress(before), withoutProgress(meta))) this.onChange();
  }

  /** Adds many entries before any list is shown. If two have the same id, the later one wins. */
  fill(metas: readonly SessionMeta[]): void {
    const byId = new Map(this.entries.map((entry) => [entry.meta.id, entry]));
    for (const meta of metas) byId.set(meta.id, { meta, time: timestampMs(meta.updatedAt) });
    this.entries = [...byId.values()];
    this.sort();
  }

  removeIndexEntry(id: string): void {
    this.entries = this.entries.filter((entry) => entry.meta.id !== id);
    this.onChange();
  }

  find(matches: (meta: SessionMeta) => boolean): SessionMeta | undefined {
    return this.entries.find(({ meta }) => matches(meta))?.meta;
  }

  list(): SessionMeta[] {
    return this.entries.map(({ meta }) => meta);
  }

  clear(): void {
    this.entries = [];
  }

  private sort(): void {
    this.entries.sort((a, b) => {
      const difference = b.time - a.time;
      return Number.isNaN(difference) ? String(b.meta.updatedAt).localeCompare(String(a.meta.updatedAt)) : difference;
    });
  }
}

// Keeps the session records, each in its own file. A record stays in memory until its file contains it: a draft until
// its first write, and any record whose write failed.
import fs from 'node:fs/promises';
import path from 'node:path';
import { atomicWriteJson } from '@/main/core/atomicWrite';
import { loggedMessage } from '@/main/core/errors';
import { createLogger } from '@/main/core/logging';
import { makePrivateDir } from '@/main/core/privateFiles';
import { isSessionId, type Session } from '@/shared/types/session';
import { readSession } from '@/shared/types/storedSession';
import { keepDamagedFile, readDamagedFile, readSessionFile } from './sessionFiles';
import { type MetaIndex, toMeta } from './sessionMeta';
import { messagesLast } from './sessionRecord';

const log = createLogger('sessionStore');

/** How many recently used records are remembered, in case the disk stops responding during their turns. */
const LAST_SEEN_COUNT = 8;

export class RecordKeeper {
  /** Created, but not yet written. */
  private readonly pending = new Map<string, Session>();
  /** Newer than their files, because a write failed. */
  private readonly unsaved = new Map<string, Session>();
  /** The records as their files contain them, least recently used first. */
  private readonly lastSeen = new Map<string, Session>();
  /** The sessions whose files are damaged. Each file is kept under another name before it is replaced. */
  private readonly damaged = new Set<string>();
  writesStarted = 0;

  constructor(
    private readonly sessionsDir: string,
    private readonly metaIndex: MetaIndex,
    private readonly onUnsaved: (session: Session) => void,
    private readonly onDamaged: (notice: string) => void,
  ) {}

  filePath(id: string): string {
    return path.join(this.sessionsDir, `${id}.json`);
  }

  addDraft(session: Session): void {
    this.pending.set(session.id, session);
    this.metaIndex.updateIndexEntry(toMeta(session));
  }

  /** Call this only from the session's own write queue. The same applies to every other asynchronous method. */
  async getUnqueued(id: string): Promise<Session | null> {
    const held = this.unsaved.get(id) ?? this.pending.get(id);
    if (held) return held;
    if (!isSessionId(id)) return null;
    const lastSeen = this.lastSeen.get(id);
    const record = await readSessionFile(this.filePath(id), lastSeen);
    this.remember(id, record);
    return record ?? this.repair(id, lastSeen);
  }

  /**
   * Replaces a damaged file with `lastSeen`, or else with what can still be read of it. The agent's log usually has the
   * whole conversation, but can only be found with the record. Returns null if nothing would be left.
   */
  private async repair(id: string, lastSeen?: Session): Promise<Session | null> {
    const left = await readDamagedFile(this.filePath(id));
    if (!left) return null;
    const meta = this.metaIndex.find((listed) => listed.id === id);
    const record = lastSeen ?? readSession({ ...meta, ...left, id });
    if (!record.acpSessionId && record.messages.length === 0) return null;
    this.damaged.add(id);
    return this.persistOrKeep(record);
  }

  private async keepDamaged({ id, title }: Session): Promise<void> {
    const kept = await keepDamagedFile(this.filePath(id));
    this.damaged.delete(id);
    log.error({ sessionId: id, kept: path.basename(kept) }, 'a damaged session file was repaired');
    this.onDamaged(
      `The file for “${title}” was damaged, so part of the conversation may be missing. The damaged file was saved as ${kept}`,
    );
  }

  private remember(id: string, record: Session | null): void {
    this.lastSeen.delete(id);
    if (record) this.lastSeen.set(id, record);
    const [oldest] = this.lastSeen.keys();
    if (this.lastSeen.size > LAST_SEEN_COUNT) this.lastSeen.delete(oldest!);
  }

  async writeSessionFile(record: Session): Promise<void> {
    if (!isSessionId(record.id)) throw new Error(`Not a session id: ${JSON.stringify(record.id)}`);
    this.writesStarted++;
    await makePrivateDir(this.sessionsDir);
    if (this.damaged.has(record.id)) await this.keepDamaged(record);
    await atomicWriteJson(this.filePath(record.id), messagesLast(record));
    this.unsaved.delete(record.id);
    this.pending.delete(record.id);
    this.remember(record.id, record);
    this.metaIndex.updateIndexEntry(toMeta(record));
  }

  /** Returns null if the record could not be written. The error is logged. */
  async persistToDisk(record: Session): Promise<Session | null> {
    try {
      await this.writeSessionFile(record);
      return record;
    } catch (error) {
      log.error({ sessionId: record.id }, 'session could not be written:', loggedMessage(error));
      return null;
    }
  }

  async persistOrKeep(record: Session): Promise<Session> {
    if (await this.persistToDisk(record)) return record;
    const isKnown = this.unsaved.has(record.id);
    this.unsaved.set(record.id, record);
    this.metaIndex.updateIndexEntry(toMeta(record));
    if (!isKnown) this.onUnsaved(record);
    return record;
  }

  isUnsaved(id: string): boolean {
    return this.unsaved.has(id);
  }

  unsavedIds(): string[] {
    return [...this.unsaved.keys()];
  }

  async retry(id: string): Promise<void> {
    const record = this.unsaved.get(id);
    if (record) await this.persistToDisk(record);
  }

  /** Moving a session to the file of another one would destroy that conversation. */
  async requireFreeId(id: string): Promise<void> {
    if (!isSessionId(id)) throw new Error(`Not a session id: ${JSON.stringify(id)}`);
    const taken =
      this.pending.has(id) ||
      (await fs.access(this.filePath(id)).then(
        () => true,
        () => false,
      ));
    if (taken) throw new Error(`Session ${id} already exists.`);
  }

  evict(id: string): void {
    this.unsaved.delete(id);
    this.lastSeen.delete(id);
    this.damaged.delete(id);
    this.pending.delete(id);
    this.metaIndex.removeIndexEntry(id);
  }

  clear(): void {
    this.pending.clear();
    this.unsaved.clear();
    this.lastSeen.clear();
    this.damaged.clear();
  }
}

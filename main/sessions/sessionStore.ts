// Owns the session files: one JSON file per session. A new session is a draft in memory until its first write; every
// read-modify-write of one session runs in that session's queue, so that no change is lost between read and write.
// The store announces nothing: its answers tell the callers whether anything was written.
import fs from 'node:fs/promises';
import path from 'node:path';
import { atomicWriteJson } from '@/main/core/atomicWrite';
import { errorMessage } from '@/main/core/errors';
import { createLogger } from '@/main/core/logging';
import type { Project } from '@/shared/types/project';
import {
  getSessionModel,
  isSessionId,
  type PermissionMode,
  type QueuedMessage,
  type Session,
  type SessionMeta,
  type SessionStatus,
  type SessionUsage,
} from '@/shared/types/session';
import { readCliSessionJsonlRaw } from './harnessLog';
import { KeyedWriteQueue } from './keyedWriteQueue';
import type { ProjectStore } from './projectStore';
import { conversationIdOfStub, readMetas, readSessionFile, readSessionText } from './sessionFiles';
import { MetaIndex, toMeta } from './sessionMeta';
import {
  mergeTurnWindow,
  messagesLast,
  newSessionRecord,
  patchedRecord,
  reconcileProjectId,
  type CreateSessionInput,
  type SessionPatch,
} from './sessionRecord';

const log = createLogger('sessionStore');

export interface SessionStatusPatch {
  status?: SessionStatus;
  needsInput?: boolean;
  needsInputSince?: number;
}

/** What a turn writes onto the stored record; fields that it leaves out stay as they are stored. */
export type TurnSnapshot = Pick<Session, 'id' | 'messages'> & Partial<Session>;

export interface SnapshotOptions {
  /** Moves the session to the top of the lists. */
  touch?: boolean;
  /** The number of stored messages when the turn began; the snapshot's messages follow behind them. */
  baselineMessageCount: number;
}

export interface ProjectSessions {
  projectId: string;
  sessions: SessionMeta[];
}

type Decision = 'write' | 'skip-current' | 'skip-null';

const now = () => new Date().toISOString();

export class SessionStore {
  /** Created, but not yet written. */
  private readonly pending = new Map<string, Session>();
  private readonly writeQueues = new KeyedWriteQueue();
  private readonly metaIndex = new MetaIndex();

  constructor(
    private readonly sessionsDir: string,
    private readonly projectStore: ProjectStore,
  ) {}

  // ---- Files

  async ensureDir(): Promise<void> {
    await fs.mkdir(this.sessionsDir, { recursive: true });
  }

  filePath(id: string): string {
    return path.join(this.sessionsDir, `${id}.json`);
  }

  async listFiles(): Promise<string[]> {
    return (await fs.readdir(this.sessionsDir)).filter((name) => name.endsWith('.json') && !/^[_.]/.test(name));
  }

  async writeSessionFile(record: Session): Promise<void> {
    if (!isSessionId(record.id)) throw new Error(`Not a session id: ${JSON.stringify(record.id)}`);
    await atomicWriteJson(this.filePath(record.id), messagesLast(record));
  }

  /** Null when the record could not be written; the failure is in the log. */
  private async persistToDisk(record: Session): Promise<Session | null> {
    try {
      await this.ensureDir();
      await this.writeSessionFile(record);
      this.pending.delete(record.id);
      this.metaIndex.updateIndexEntry(toMeta(record));
      return record;
    } catch (error) {
      log.error({ sessionId: record.id }, 'session could not be written:', errorMessage(error));
      return null;
    }
  }

  /** Resolves once no write is under way or waiting; the exit waits for it. */
  async whenWritten(): Promise<void> {
    await this.writeQueues.idle();
  }

  // ---- Creating, reading, writing whole records

  /** A draft: listed and readable, but written only by its first `save`. The caller may set further fields on it. */
  create(input: CreateSessionInput): Session {
    const session = newSessionRecord(input);
    this.pending.set(session.id, session);
    this.metaIndex.updateIndexEntry(toMeta(session));
    return session;
  }

  /** Writes the record whether or not its file exists, so it may bring a deleted session back. */
  save(record: Session, touch = false): Promise<Session | null> {
    return this.writeQueues.enqueue(record.id, () => {
      if (touch) record.updatedAt = now();
      return this.persistToDisk(record);
    });
  }

  get(id: string): Promise<Session | null> {
    return this.writeQueues.enqueue(id, () => this.getUnqueued(id));
  }

  /** Only for tasks of the id's own queue. */
  private async getUnqueued(id: string): Promise<Session | null> {
    const draft = this.pending.get(id);
    if (draft) return draft;
    return isSessionId(id) ? readSessionFile(this.filePath(id)) : null;
  }

  /** A file that is already gone counts as deleted; any other failure reaches the caller and the session stays. */
  delete(id: string): Promise<void> {
    return this.writeQueues.enqueue(id, async () => {
      if (isSessionId(id)) await fs.rm(this.filePath(id), { force: true });
      this.evict(id);
    });
  }

  /** Forgets a draft and its place in the lists; no file is touched. */
  evict(id: string): void {
    this.pending.delete(id);
    this.metaIndex.removeIndexEntry(id);
  }

  // ---- Changing stored records

  /** Moves the session to the top of the lists, unless it only changes whether the session is archived. */
  update(id: string, patch: SessionPatch): Promise<Session | null> {
    return this.writeQueues.enqueue(id, () => this.doUpdate(id, patch));
  }

  private async doUpdate(id: string, patch: SessionPatch): Promise<Session | null> {
    const current = await this.getUnqueued(id);
    if (!current) return null;
    const next = patchedRecord(current, patch);
    const moved = next.id !== id;
    if (moved) await this.requireFreeId(next.id);
    await this.ensureDir();
    await this.writeSessionFile(next);
    this.pending.delete(id);
    if (moved) {
      await fs.rm(this.filePath(id), { force: true }).catch((error: unknown) => {
        log.error({ sessionId: id }, 'the file of a renamed session could not be removed:', errorMessage(error));
      });
      this.metaIndex.removeIndexEntry(id);
    }
    this.metaIndex.updateIndexEntry(toMeta(next));
    return next;
  }

  /** Moving a session onto the file of another one would lose that conversation. */
  private async requireFreeId(id: string): Promise<void> {
    if (!isSessionId(id)) throw new Error(`Not a session id: ${JSON.stringify(id)}`);
    const taken =
      this.pending.has(id) ||
      (await fs.access(this.filePath(id)).then(
        () => true,
        () => false,
      ));
    if (taken) throw new Error(`There already is a session ${id}.`);
  }

  /**
   * Writes what a turn owns onto the stored record: its messages, the time of its prompt, its model and mode, and
   * that a scheduled run was answered. Everything else may have changed since the snapshot was taken, and stays. With
   * an empty message list it takes an undelivered prompt out again.
   */
  savePreservingVolatile(snapshot: TurnSnapshot, options: SnapshotOptions): Promise<Session | null> {
    return this.mergeTurn(snapshot, options, (current) => ({
      lastUserPromptAt: snapshot.lastUserPromptAt ?? current.lastUserPromptAt,
      acpSessionId: current.acpSessionId || snapshot.acpSessionId,
      cwd: current.cwd || snapshot.cwd,
      updatedAt: options.touch ? now() : (snapshot.updatedAt ?? current.updatedAt),
      ...(current.scheduledRun && snapshot.scheduledRun?.replied
        ? { scheduledRun: { ...current.scheduledRun, replied: true } }
        : {}),
    }));
  }

  /** Writes the messages of a running or ended turn, with the session, folder, model and mode it runs with. */
  mergeSnapshot(snapshot: TurnSnapshot, options: SnapshotOptions): Promise<Session | null> {
    return this.mergeTurn(snapshot, options, (current) => ({
      acpSessionId: snapshot.acpSessionId || current.acpSessionId,
      cwd: snapshot.cwd || current.cwd,
      updatedAt: options.touch ? now() : current.updatedAt,
    }));
  }

  private mergeTurn(
    snapshot: TurnSnapshot,
    { baselineMessageCount }: SnapshotOptions,
    ownFields: (current: Session) => Partial<Session>,
  ): Promise<Session | null> {
    return this.writeQueues.enqueue(snapshot.id, async () => {
      const current = await this.getUnqueued(snapshot.id);
      if (!current) return null;
      return this.persistToDisk({
        ...current,
        permissionMode: snapshot.permissionMode || current.permissionMode,
        modelHistory: snapshot.modelHistory ?? current.modelHistory,
        ...ownFields(current),
        messages: mergeTurnWindow(current.messages, snapshot.messages, baselineMessageCount),
      });
    });
  }

  private mutateInQueue(id: string, touch: boolean, mutate: (record: Session) => Decision): Promise<Session | null> {
    return this.writeQueues.enqueue(id, async () => {
      const record = await this.getUnqueued(id);
      if (!record) return null;
      const decision = mutate(record);
      if (decision === 'skip-current') return record;
      if (decision === 'skip-null') return null;
      if (touch) record.updatedAt = now();
      return this.persistToDisk(record);
    });
  }

  rename(id: string, title: string): Promise<Session | null> {
    return this.mutateInQueue(id, true, (record) => {
      record.title = title;
      return 'write';
    });
  }

  updateSessionId(id: string, acpSessionId: string): Promise<Session | null> {
    return this.mutateInQueue(id, false, (record) => {
      if (record.acpSessionId === acpSessionId) return 'skip-current';
      record.acpSessionId = acpSessionId;
      return 'write';
    });
  }

  updatePermissionMode(id: string, mode: PermissionMode): Promise<Session | null> {
    return this.mutateInQueue(id, true, (record) => {
      if (record.permissionMode === mode) return 'skip-current';
      record.permissionMode = mode;
      record.chosenAt = { ...record.chosenAt, permissionMode: Date.now() };
      return 'write';
    });
  }

  /** Null when the session uses that model already. */
  addModelHistoryEntry(id: string, modelId: string): Promise<Session | null> {
    return this.mutateInQueue(id, true, (record) => {
      if (getSessionModel(record) === modelId) return 'skip-null';
      record.modelHistory.push({ messageIndex: record.messages.length, modelId });
      record.chosenAt = { ...record.chosenAt, model: Date.now() };
      return 'write';
    });
  }

  updateQueuedMessages(id: string, queuedMessages: QueuedMessage[]): Promise<Session | null> {
    return this.mutateInQueue(id, false, (record) => {
      record.queuedMessages = queuedMessages;
      return 'write';
    });
  }

  updateUsage(id: string, usage: SessionUsage): Promise<Session | null> {
    return this.mutateInQueue(id, false, (record) => {
      if (record.usage?.used === usage.used && record.usage.size === usage.size) return 'skip-current';
      record.usage = usage;
      return 'write';
    });
  }

  /** Null when nothing was written: an archived session is left alone, and so is one that has these values. */
  updateStatus(id: string, patch: SessionStatusPatch): Promise<Session | null> {
    return this.mutateInQueue(id, false, (record) => {
      if (record.archived) return 'skip-null';
      const status = patch.status ?? record.status;
      const needsInput = patch.needsInput ?? record.needsInput ?? false;
      const needsInputSince = patch.needsInputSince ?? record.needsInputSince;
      const unchanged =
        status === record.status &&
        needsInput === (record.needsInput ?? false) &&
        needsInputSince === record.needsInputSince;
      if (unchanged) return 'skip-null';
      Object.assign(record, { status, needsInput, needsInputSince });
      return 'write';
    });
  }

  /** The user has seen the session. Null when nothing was written. */
  clearNeedsInput(id: string): Promise<Session | null> {
    return this.mutateInQueue(id, false, (record) => {
      if (record.archived || record.needsInput !== true) return 'skip-null';
      record.needsInput = false;
      return 'write';
    });
  }

  // ---- Sessions of a project, and look-ups

  getKnownProjects(): Promise<Project[]> {
    return this.projectStore.listProjects();
  }

  /** The session when it belongs to the project, also under an old name of it, which is then repaired. */
  getSession(projectId: string, id: string): Promise<Session | null> {
    return this.writeQueues.enqueue(id, async () => {
      const record = await this.getUnqueued(id);
      if (!record || record.projectId === projectId) return record;
      const stored = record.projectId;
      reconcileProjectId(record, await this.getKnownProjects());
      if (record.projectId === projectId) return this.persistToDisk(record);
      record.projectId = stored;
      return null;
    });
  }

  /** Creates and writes at once; fails when the session could not be written. */
  async createSession(input: Partial<Omit<CreateSessionInput, 'acpSessionId' | 'cwd'>>): Promise<Session> {
    const draft = this.create({ ...input, scope: input.scope ?? 'code' });
    const saved = await this.save(draft);
    if (saved) return saved;
    this.evict(draft.id);
    throw new Error(`createSession: failed to persist session ${draft.id}`);
  }

  async updateSession(projectId: string, id: string, patch: SessionPatch): Promise<Session | null> {
    const record = await this.get(id);
    return record?.projectId === projectId ? this.update(id, patch) : null;
  }

  /** Looks in the index first, then into the files that it leaves out: those without a valid environment. */
  async findByAcpSessionId(acpSessionId: string): Promise<Session | undefined> {
    const meta = this.metaIndex.find((candidate) => candidate.acpSessionId === acpSessionId);
    if (meta) return (await this.get(meta.id)) ?? undefined;
    const listed = new Set(this.listMeta().map(({ id }) => `${id}.json`));
    for (const name of await this.listFiles()) {
      const record = listed.has(name) ? null : await readSessionFile(path.join(this.sessionsDir, name));
      if (record?.acpSessionId === acpSessionId) return record;
    }
    return undefined;
  }

  /** The stored text of a session, for the raw view and bug reports. */
  async readSessionJson(id: string): Promise<string | null> {
    const stored = isSessionId(id) ? await readSessionText(this.filePath(id)) : null;
    const conversationId = stored && conversationIdOfStub(stored);
    if (!conversationId) return stored;
    return (await readSessionText(this.filePath(conversationId)).catch(() => null)) ?? stored;
  }

  /** The raw text of the harness's log of a session; null when there is none. */
  async readHarnessSessionJsonl(id: string, sessionsRoot?: string): Promise<string | null> {
    const record = await this.get(id);
    if (!record?.cwd || !record.acpSessionId) return null;
    return readCliSessionJsonlRaw(record.cwd, record.acpSessionId, sessionsRoot);
  }

  // ---- Lists

  /** Every session, the latest activity first. */
  listMeta(): SessionMeta[] {
    return this.metaIndex.list();
  }

  findMetaSync(id: string): SessionMeta | undefined {
    return this.metaIndex.find((meta) => meta.id === id);
  }

  listProjectSessionMetas(projectId: string): SessionMeta[] {
    return this.listMeta().filter((meta) => (meta.projectId ?? '') === projectId);
  }

  /** One group for each known project, in their order, then one for each other project id that sessions name. */
  async listAllSessionsMetas(): Promise<ProjectSessions[]> {
    const groups = new Map<string, SessionMeta[]>();
    for (const { id } of await this.getKnownProjects()) groups.set(id, []);
    for (const meta of this.listMeta()) {
      const projectId = meta.projectId ?? '';
      const sessions = groups.get(projectId);
      if (sessions) sessions.push(meta);
      else groups.set(projectId, [meta]);
    }
    return [...groups].map(([projectId, sessions]) => ({ projectId, sessions }));
  }

  /** Fills the lists at start-up, from the heads of the files. */
  async bootstrapIndex(): Promise<void> {
    await this.ensureDir();
    this.metaIndex.fill(await readMetas(this.sessionsDir, await this.listFiles()));
  }

  dispose(): void {
    this.pending.clear();
    this.metaIndex.clear();
  }
}

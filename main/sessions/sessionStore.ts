// Owns the session files: one JSON file per session. A new session is a draft in memory until its first write; every
// read-modify-write of one session runs in that session's queue, so that no change is lost between read and write.
// The store announces nothing: its answers tell the callers whether anything was written.
import { randomUUID } from 'node:crypto';
import fs from 'node:fs/promises';
import path from 'node:path';
import { setImmediate as nextTurnOfLoop } from 'node:timers/promises';
import type { Project } from '@/shared/types/project';
import {
  DEFAULT_PERMISSION_MODE,
  DEFAULT_SESSION_BOARD_FIELDS,
  LOCAL_SESSION_ENVIRONMENT,
  getSessionModel,
  isPermissionMode,
  isSessionId,
  type CodeMode,
  type PermissionMode,
  type QueuedMessage,
  type Session,
  type SessionEnvironment,
  type SessionMeta,
  type SessionScope,
  type SessionStatus,
  type SessionUsage,
} from '@/shared/types/session';
import { atomicWriteJson } from '../core/atomicWrite';
import { errorMessage, isEnoent } from '../core/errors';
import { createLogger } from '../core/logging';
import { readCliSessionJsonlRaw } from './harnessLog';
import { KeyedWriteQueue } from './keyedWriteQueue';
import type { ProjectStore } from './projectStore';
import { MetaIndex, SESSION_HEAD_BYTES, rawToMeta, readRecordHead, toMeta } from './sessionMeta';
import { mergeTurnWindow, messagesLast, normalizeSession, reconcileProjectId, type RawSession } from './sessionRecord';

const log = createLogger('sessionStore');

const DEFAULT_TITLE = 'New conversation';
/** So many files are read before other work gets its turn. */
const READ_BATCH = 500;

export interface CreateSessionInput {
  scope: SessionScope;
  /** The local machine when none is given: a record without an environment would be missing from the lists. */
  environment?: SessionEnvironment;
  isWorktree?: boolean;
  acpSessionId?: string;
  title?: string;
  projectId?: string;
  repo?: string;
  description?: string;
  permissionMode?: string;
  model?: string;
  codeMode?: CodeMode;
  baseRef?: string;
  cwd?: string;
}

export type SessionPatch = Partial<Omit<Session, 'createdAt' | 'updatedAt'>>;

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
      this.metaIndex.put(toMeta(record));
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
    const createdAt = now();
    const { status, archived, pinned, commits, files, additions, deletions, ...board } = DEFAULT_SESSION_BOARD_FIELDS;
    const session: Session = {
      id: randomUUID(),
      acpSessionId: input.acpSessionId,
      title: input.title ?? DEFAULT_TITLE,
      createdAt,
      updatedAt: createdAt,
      lastUserPromptAt: undefined,
      scope: input.scope,
      projectId: input.projectId ?? '',
      repo: input.repo ?? '',
      environment: input.environment ?? LOCAL_SESSION_ENVIRONMENT,
      description: input.description ?? board.description,
      status,
      blockedBy: [],
      permissionMode: isPermissionMode(input.permissionMode) ? input.permissionMode : DEFAULT_PERMISSION_MODE,
      model: input.model ?? board.model,
      codeMode: input.codeMode ?? board.codeMode,
      archived,
      pinned,
      commits,
      files,
      additions,
      deletions,
      baseRef: input.baseRef ?? '',
      isWorktree: input.isWorktree ?? false,
      modelHistory: [],
      cwd: input.cwd,
      messages: [],
    };
    this.pending.set(session.id, session);
    this.metaIndex.put(toMeta(session));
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
    return isSessionId(id) ? this.readRecord(this.filePath(id)) : null;
  }

  private async readRecord(file: string): Promise<Session | null> {
    try {
      return normalizeSession(JSON.parse(await fs.readFile(file, 'utf8')) as RawSession);
    } catch (error) {
      if (!isEnoent(error)) log.error({ file: path.basename(file) }, 'session could not be read:', errorMessage(error));
      return null;
    }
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
    this.metaIndex.remove(id);
  }

  // ---- Changing stored records

  /** Moves the session to the top of the lists, unless it only changes whether the session is archived. */
  update(id: string, patch: SessionPatch): Promise<Session | null> {
    return this.writeQueues.enqueue(id, () => this.doUpdate(id, patch));
  }

  private async doUpdate(id: string, patch: SessionPatch): Promise<Session | null> {
    const current = await this.getUnqueued(id);
    if (!current) return null;
    const given = Object.fromEntries(Object.entries(patch).filter(([, value]) => value !== undefined)) as SessionPatch;
    const archiveOnly = given.archived !== undefined && Object.keys(given).length === 1;
    const moved = given.id !== undefined && given.id !== id;
    if (moved) await this.requireFreeId(given.id!);
    const next: Session = {
      ...current,
      ...given,
      id: given.id ?? current.id,
      acpSessionId: given.acpSessionId ?? current.acpSessionId,
      createdAt: current.createdAt,
      updatedAt: archiveOnly ? current.updatedAt : now(),
    };
    await this.ensureDir();
    await this.writeSessionFile(next);
    this.pending.delete(next.id);
    this.pending.delete(id);
    if (moved) {
      await fs.rm(this.filePath(id), { force: true }).catch((error: unknown) => {
        log.error({ sessionId: id }, 'the file of a renamed session could not be removed:', errorMessage(error));
      });
      this.metaIndex.remove(id);
    }
    this.metaIndex.put(toMeta(next));
    return next;
  }

  /** Moving a session onto the file of another one would lose that conversation. */
  private async requireFreeId(id: string): Promise<void> {
    if (!isSessionId(id)) throw new Error(`Not a session id: ${JSON.stringify(id)}`);
    const taken = this.pending.has(id) || (await fs.access(this.filePath(id)).then(() => true, () => false));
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
        status === record.status && needsInput === (record.needsInput ?? false) && needsInputSince === record.needsInputSince;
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

  /** Looks in the index first, then into every file: the index leaves out records without a valid environment. */
  async findByAcpSessionId(acpSessionId: string): Promise<Session | undefined> {
    const meta = this.metaIndex.find((candidate) => candidate.acpSessionId === acpSessionId);
    if (meta) return (await this.get(meta.id)) ?? undefined;
    let found: string | undefined;
    await this.readHeads((raw, file) => {
      if ((raw.acpSessionId ?? raw.sessionId) === acpSessionId) found ??= file;
    });
    return found === undefined ? undefined : ((await this.readRecord(found)) ?? undefined);
  }

  /** The stored text of a session, for the raw view and bug reports. */
  async readSessionJson(id: string): Promise<string | null> {
    const stored = await this.readText(id);
    if (stored === null) return null;
    let record: unknown;
    try {
      record = JSON.parse(stored);
    } catch {
      return stored;
    }
    // An old board entry holds no conversation of its own, but names the file of the one it belongs to.
    const { acpSessionId, messages } = (record ?? {}) as { acpSessionId?: unknown; messages?: unknown };
    const isStub = isSessionId(acpSessionId) && acpSessionId !== id && Array.isArray(messages) && messages.length === 0;
    return (isStub ? await this.readText(acpSessionId).catch(() => null) : null) ?? stored;
  }

  private async readText(id: string): Promise<string | null> {
    if (!isSessionId(id)) return null;
    try {
      return await fs.readFile(this.filePath(id), 'utf8');
    } catch (error) {
      if (isEnoent(error)) return null;
      throw error;
    }
  }

  /** The raw text of the harness's log of a session; null when there is none. */
  async readHarnessSessionJsonl(id: string, sessionsRoot?: string): Promise<string | null> {
    const record = await this.get(id);
    if (!record?.cwd || !record.acpSessionId) return null;
    return readCliSessionJsonlRaw(record.cwd, record.acpSessionId, sessionsRoot);
  }

  // ---- Lists

  /** A record's projection for lists. */
  toMeta(record: Session): SessionMeta {
    return toMeta(record);
  }

  updateIndexEntry(meta: SessionMeta): void {
    this.metaIndex.put(meta);
  }

  removeIndexEntry(id: string): void {
    this.metaIndex.remove(id);
  }

  extractMetaFromFile(file: string): SessionMeta | null {
    try {
      const raw = readRecordHead(file);
      return raw && rawToMeta(raw);
    } catch {
      return null;
    }
  }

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
    const metas: SessionMeta[] = [];
    await this.readHeads((raw) => {
      const meta = rawToMeta(raw);
      if (meta) metas.push(meta);
    });
    this.metaIndex.fill(metas);
  }

  /**
   * Shows every record without its conversation, in the order of the directory. One file is open at a time, however
   * many there are; those that cannot be read are left out and counted in the log.
   */
  private async readHeads(visit: (raw: RawSession, file: string) => void): Promise<void> {
    const buffer = Buffer.allocUnsafe(SESSION_HEAD_BYTES);
    let unreadable = 0;
    for (const [index, name] of (await this.listFiles()).entries()) {
      if (index % READ_BATCH === READ_BATCH - 1) await nextTurnOfLoop();
      const file = `${this.sessionsDir}${path.sep}${name}`;
      try {
        const raw = readRecordHead(file, buffer);
        if (raw) visit(raw, file);
      } catch (error) {
        if (!isEnoent(error)) unreadable++;
      }
    }
    if (unreadable > 0) log.warn({ unreadable }, 'session files that could not be read were left out');
  }

  dispose(): void {
    this.pending.clear();
    this.metaIndex.clear();
  }
}

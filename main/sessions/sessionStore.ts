// Owns the sessions: what is changed in their records, found in them and listed of them. Every read-modify-write of one
// session runs in that session's queue, so that no change is lost between read and write.
// A change that the user waits for fails when the disk does not take it. What a turn brings cannot be asked for again:
// it is kept in memory, read from there, and written with the session's next write or at the quit.
import { EventEmitter } from 'node:events';
import fs from 'node:fs/promises';
import path from 'node:path';
import { isDeepStrictEqual } from 'node:util';
import { loggedMessage, notStored } from '@/main/core/errors';
import { KeyedWriteQueue } from '@/main/core/keyedWriteQueue';
import { createLogger } from '@/main/core/logging';
import { makePrivateDir } from '@/main/core/privateFiles';
import type { Project } from '@/shared/types/project';
import {
  getSessionModel,
  isRemoteSession,
  isSessionId,
  type PermissionMode,
  type QueuedMessage,
  type Session,
  type SessionMeta,
  type SessionStatus,
  type SessionUsage,
  type SettledRunOutcome,
} from '@/shared/types/session';
import type { ChatMessage } from '@/shared/types/transcript';
import { localCwd } from '@/shared/utils/sessions';
import { readCliSessionJsonlRaw } from './harnessLog';
import { type BlobWriter, migrateAttachmentRefs } from './migrations/attachmentRefs';
import { type SweptBlobStore, sweepOrphanedBlobs } from './migrations/blobSweep';
import { mergeCrossLinkedStubs } from './migrations/crossLinks';
import { runSessionFileMigrations } from './migrations/fileMigrations';
import { runSessionMigration } from './migrations/firstLayout';
import { reconcileProjectIds, removeShadowShells } from './migrations/repairs';
import type { ProjectStore } from './projectStore';
import { RecordKeeper } from './recordKeeper';
import { conversationIdOfStub, listSessionFiles, readMetas, readSessionFile, readSessionText } from './sessionFiles';
import { MetaIndex } from './sessionMeta';
import { mergeTurnWindow, newSessionRecord, patchedRecord, reconcileProjectId, withTakenBack } from './sessionRecord';

const log = createLogger('sessionStore');

export interface SessionStatusPatch {
  status?: SessionStatus;
  needsInput?: boolean;
  needsInputSince?: number;
}

/** What a turn writes onto the stored record. */
export type TurnSnapshot = Pick<
  Session,
  | 'id'
  | 'environment'
  | 'updatedAt'
  | 'lastUserPromptAt'
  | 'scheduledRun'
  | 'turnError'
  | 'waitingSteers'
  | 'isLastPromptUnsent'
  | 'messages'
>;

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

/** What a record gets; false leaves it as it is. */
type Change = Partial<Session> | false;

/** What becomes of a change that cannot be written: it is kept for later, dropped with null, or fails with this text. */
type WhenUnwritten = 'keep' | 'drop' | { fail: string };

const PROMPT_UNSENT = 'Your last message did not reach the agent, and is in the prompt field again.';

const now = () => new Date().toISOString();

/** Raises `sessionMetaChanged` whenever what lists show of a session has changed, whoever changed it. */
export class SessionStore extends EventEmitter<{ sessionMetaChanged: [] }> {
  private readonly writeQueues = new KeyedWriteQueue();
  private readonly metaIndex = new MetaIndex(() => this.emit('sessionMetaChanged'));
  private readonly records: RecordKeeper;

  constructor(
    private readonly sessionsDir: string,
    private readonly projectStore: ProjectStore,
    /** Told once that a session could not be written, and again only after it could. */
    onUnsaved: (session: Session) => void = () => {},
  ) {
    super();
    this.records = new RecordKeeper(sessionsDir, this.metaIndex, onUnsaved);
  }

  // ---- Files

  async ensureDir(): Promise<void> {
    await makePrivateDir(this.sessionsDir);
  }

  filePath(id: string): string {
    return this.records.filePath(id);
  }

  listFiles(): Promise<string[]> {
    return listSessionFiles(this.sessionsDir);
  }

  /** Tries once more what is unsaved, and resolves once no write is under way or waiting; the exit waits for it. */
  async whenWritten(): Promise<void> {
    await this.writeQueues.idle();
    for (const id of this.records.unsavedIds()) void this.writeQueues.enqueue(id, () => this.records.retry(id));
    await this.writeQueues.idle();
  }

  // ---- Creating, reading, writing whole records

  /** A draft: listed and readable, but written only by its first `save`. The caller may set further fields on it. */
  create(given: Partial<Session>): Session {
    const session = newSessionRecord(given);
    this.records.addDraft(session);
    return session;
  }

  /** Writes the record whether or not its file exists, so it may bring a deleted session back. */
  save(record: Session, touch = false): Promise<Session | null> {
    return this.writeQueues.enqueue(record.id, () => {
      if (touch) record.updatedAt = now();
      return this.records.persistToDisk(record);
    });
  }

  get(id: string): Promise<Session | null> {
    return this.writeQueues.enqueue(id, () => this.records.getUnqueued(id));
  }

  /** A file that is already gone counts as deleted; any other failure reaches the caller and the session stays. */
  delete(id: string): Promise<void> {
    return this.writeQueues.enqueue(id, async () => {
      if (isSessionId(id)) await fs.rm(this.filePath(id), { force: true });
      this.evict(id);
    });
  }

  /** Forgets what is held of a session and its place in the lists; no file is touched. */
  evict(id: string): void {
    this.records.evict(id);
  }

  // ---- Changing stored records

  /** Moves the session to the top of the lists, unless it only changes whether the session is archived. */
  update(id: string, patch: Partial<Session>): Promise<Session | null> {
    return this.writeQueues.enqueue(id, () => this.doUpdate(id, patch));
  }

  private async doUpdate(id: string, patch: Partial<Session>): Promise<Session | null> {
    const current = await this.records.getUnqueued(id);
    if (!current) return null;
    const next = patchedRecord(current, patch);
    const moved = next.id !== id;
    if (moved) await this.records.requireFreeId(next.id);
    try {
      await this.records.writeSessionFile(next);
    } catch (cause) {
      throw notStored('The session', cause);
    }
    if (moved) {
      this.evict(id);
      await fs.rm(this.filePath(id), { force: true }).catch((error: unknown) => {
        log.error({ sessionId: id }, 'the file of a renamed session could not be removed:', loggedMessage(error));
      });
    }
    return next;
  }

  /**
   * Writes a prompt onto the stored record, or takes it out again when the snapshot has no messages: then the session
   * also gets back its place in the lists.
   */
  savePreservingVolatile(snapshot: TurnSnapshot, options: SnapshotOptions): Promise<Session | null> {
    return this.mergeTurn(snapshot, options, (current) => ({
      ...(snapshot.messages.length === 0 && { takenBack: withTakenBack(current, options.baselineMessageCount) }),
      lastUserPromptAt: snapshot.lastUserPromptAt,
      updatedAt: snapshot.updatedAt,
      ...(current.scheduledRun &&
        snapshot.scheduledRun?.replied && { scheduledRun: { ...current.scheduledRun, replied: true } }),
    }));
  }

  /** Writes the messages of a running or ended turn. */
  mergeSnapshot(snapshot: TurnSnapshot, options: SnapshotOptions): Promise<Session | null> {
    return this.mergeTurn(snapshot, options);
  }

  appendMessage(id: string, message: ChatMessage): Promise<Session | null> {
    return this.mutateInQueue(id, {}, ({ messages }) => ({ messages: [...messages, message] }));
  }

  /** What a turn does not own may have changed since its snapshot was taken, and stays. */
  private mergeTurn(
    { id, messages, turnError, waitingSteers, isLastPromptUnsent }: TurnSnapshot,
    { touch, baselineMessageCount }: SnapshotOptions,
    promptFields: (current: Session) => Partial<Session> = () => ({}),
  ): Promise<Session | null> {
    return this.mutateInQueue(id, { touch }, (record) => ({
      turnError,
      waitingSteers,
      isLastPromptUnsent,
      ...promptFields(record),
      messages: mergeTurnWindow(record.messages, messages, baselineMessageCount),
    }));
  }

  /** Answers the session as it is afterwards, changed or not. */
  private mutateInQueue(
    id: string,
    { touch = false, whenUnwritten = 'keep' }: { touch?: boolean; whenUnwritten?: WhenUnwritten },
    mutate: (current: Session) => Change,
  ): Promise<Session | null> {
    return this.writeQueues.enqueue(id, async () => {
      const current = await this.records.getUnqueued(id);
      const change = current && mutate(current);
      if (!change) return current;
      const record = { ...current, ...change, ...(touch && { updatedAt: now() }) };
      if (whenUnwritten === 'keep') return this.records.persistOrKeep(record);
      const written = await this.records.persistToDisk(record);
      if (written || whenUnwritten === 'drop') return written;
      throw new Error(`${whenUnwritten.fail} Check that the disk has room, then try again.`);
    });
  }

  rename(id: string, title: string): Promise<Session | null> {
    return this.mutateInQueue(id, { touch: true, whenUnwritten: 'drop' }, () => ({ title }));
  }

  updateSessionId(id: string, acpSessionId: string): Promise<Session | null> {
    return this.mutateInQueue(id, {}, (record) => record.acpSessionId !== acpSessionId && { acpSessionId });
  }

  updateCwd(id: string, cwd: string): Promise<Session | null> {
    return this.mutateInQueue(id, {}, (record) => record.cwd !== cwd && { cwd });
  }

  updatePermissionMode(id: string, permissionMode: PermissionMode): Promise<Session | null> {
    const whenUnwritten = { fail: 'The permission mode could not be stored.' };
    return this.mutateInQueue(id, { touch: true, whenUnwritten }, (record) => {
      if (record.permissionMode === permissionMode) return false;
      return { permissionMode, chosenAt: { ...record.chosenAt, permissionMode: Date.now() } };
    });
  }

  addModelHistoryEntry(id: string, modelId: string): Promise<Session | null> {
    const whenUnwritten = { fail: 'The model could not be stored.' };
    return this.mutateInQueue(id, { touch: true, whenUnwritten }, (record) => {
      if (getSessionModel(record) === modelId) return false;
      return {
        modelHistory: [...record.modelHistory, { messageIndex: record.messages.length, modelId }],
        chosenAt: { ...record.chosenAt, model: Date.now() },
      };
    });
  }

  /** Null also for a queue that is only kept in memory. */
  async updateQueuedMessages(id: string, queuedMessages: QueuedMessage[]): Promise<Session | null> {
    const changed = await this.mutateInQueue(id, {}, () => ({ queuedMessages }));
    return this.records.isUnsaved(id) ? null : changed;
  }

  /** The last prompt never reached the agent: it leaves the conversation, which says so instead. */
  takeUnsentPromptBack(id: string): Promise<Session | null> {
    return this.mutateInQueue(
      id,
      {},
      ({ isLastPromptUnsent, messages }) =>
        isLastPromptUnsent === true && {
          isLastPromptUnsent: undefined,
          messages: messages.slice(0, -1),
          turnError: { text: PROMPT_UNSENT, occurredAt: now() },
        },
    );
  }

  /** In a workspace the turn has gone on, and the agent takes them up: there they stay in the conversation. */
  forgetWaitingSteers(id: string): Promise<Session | null> {
    return this.mutateInQueue(id, {}, (record) => {
      const { waitingSteers = [], messages } = record;
      const taken = waitingSteers.map((content) => ({ role: 'user' as const, content, timestamp: Date.now() }));
      return { waitingSteers: undefined, ...(isRemoteSession(record) && { messages: [...messages, ...taken] }) };
    });
  }

  updateUsage(id: string, usage: SessionUsage): Promise<Session | null> {
    return this.mutateInQueue(id, {}, (record) => !isDeepStrictEqual(record.usage, usage) && { usage });
  }

  /** An archived session is left alone. */
  updateStatus(id: string, patch: SessionStatusPatch): Promise<Session | null> {
    return this.mutateInQueue(id, {}, ({ archived, status, needsInput = false, needsInputSince }) => {
      const before = { status, needsInput, needsInputSince };
      const after = { ...before, ...patch };
      return !archived && !isDeepStrictEqual(before, after) && after;
    });
  }

  /**
   * How a scheduled run has ended. Its first turn decides that, and later ones change nothing; only the reason why a
   * run never got going may follow its failure.
   */
  settleRun(id: string, outcome: SettledRunOutcome, setupError?: string): Promise<Session | null> {
    return this.mutateInQueue(id, {}, ({ scheduledRun: run }) => {
      const explains = setupError !== undefined && run?.outcome === 'failed';
      if (!run || (run.outcome !== 'running' && !explains)) return false;
      return { scheduledRun: { ...run, outcome, ...(setupError !== undefined && { setupError }) } };
    });
  }

  /** The user has seen the session. */
  clearNeedsInput(id: string): Promise<Session | null> {
    return this.updateStatus(id, { needsInput: false });
  }

  // ---- Sessions of a project, and look-ups

  getKnownProjects(): Promise<Project[]> {
    return this.projectStore.listProjects();
  }

  /** The session when it belongs to the project, also under an old name of it, which is then repaired. */
  getSession(projectId: string, id: string): Promise<Session | null> {
    return this.writeQueues.enqueue(id, async () => {
      const record = await this.records.getUnqueued(id);
      if (!record || record.projectId === projectId) return record;
      const stored = record.projectId;
      reconcileProjectId(record, await this.getKnownProjects());
      if (record.projectId === projectId) return this.records.persistToDisk(record);
      record.projectId = stored;
      return null;
    });
  }

  /** Creates and writes at once; fails when the session could not be written. */
  async createSession(given: Partial<Session>): Promise<Session> {
    const draft = this.create(given);
    const saved = await this.save(draft);
    if (saved) return saved;
    this.evict(draft.id);
    throw new Error(`createSession: failed to persist session ${draft.id}`);
  }

  async updateSession(projectId: string, id: string, patch: Partial<Session>): Promise<Session | null> {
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

  /** The harness's log of a session as it lies on the disk; null when there is none. */
  async readHarnessSessionJsonl(id: string, sessionsRoot?: string): Promise<Uint8Array | null> {
    const record = await this.get(id);
    const cwd = record && localCwd(record);
    if (!cwd || !record.acpSessionId) return null;
    return readCliSessionJsonlRaw(cwd, record.acpSessionId, sessionsRoot);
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
    return this.listMeta().filter((meta) => meta.projectId === projectId);
  }

  /** One group for each known project, in their order, then one for each other project id that sessions name. */
  async listAllSessionsMetas(): Promise<ProjectSessions[]> {
    const groups = new Map<string, SessionMeta[]>();
    for (const { id } of await this.getKnownProjects()) groups.set(id, []);
    for (const meta of this.listMeta()) {
      const sessions = groups.get(meta.projectId);
      if (sessions) sessions.push(meta);
      else groups.set(meta.projectId, [meta]);
    }
    return [...groups].map(([projectId, sessions]) => ({ projectId, sessions }));
  }

  /** Fills the lists at start-up, from the heads of the files. */
  async bootstrapIndex(): Promise<void> {
    await this.ensureDir();
    this.metaIndex.fill(await readMetas(this.sessionsDir, await this.listFiles()));
  }

  // ---- Passes over what earlier versions stored; each runs once, before anybody else reads or writes sessions

  migrate(conversationsDir: string, tasksDir: string): Promise<void> {
    return runSessionMigration(this.sessionsDir, { conversationsDir, tasksDir }, () => this.getKnownProjects());
  }

  reconcileProjectIds(): Promise<number> {
    return reconcileProjectIds(this.sessionsDir, () => this.getKnownProjects());
  }

  removeShadowShells(): Promise<number> {
    return removeShadowShells(this.sessionsDir);
  }

  mergeCrossLinkedStubs(): Promise<number> {
    return mergeCrossLinkedStubs(this.sessionsDir);
  }

  runSessionFileMigrations(): Promise<Map<string, number>> {
    return runSessionFileMigrations(this.sessionsDir);
  }

  migrateAttachmentRefs(blobStore: BlobWriter): Promise<number> {
    return migrateAttachmentRefs(this.sessionsDir, blobStore);
  }

  /**
   * Called while nobody writes sessions, it waits for `start`, and gives up for this run of the application as soon as
   * a session or a blob is written.
   */
  async sweepOrphanedBlobs(blobStore: SweptBlobStore, start?: Promise<unknown>, now = Date.now()): Promise<number> {
    const writesBegun = () => this.records.writesBegun + blobStore.writesBegun;
    const before = writesBegun();
    await start;
    return sweepOrphanedBlobs(this.sessionsDir, blobStore, () => writesBegun() !== before, now);
  }

  dispose(): void {
    this.records.clear();
    this.metaIndex.clear();
  }
}

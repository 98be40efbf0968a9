// Owns the sessions: creates, changes, finds and lists them. Every read-modify-write of a session runs in that
// session's queue, so that no change is lost between read and write.
// If a change that the user requested can't be written, it fails. Other changes, such as the messages of a turn, can't
// be requested again, so they stay in memory and are written with the session's next write or on exit.
import { EventEmitter } from 'node:events';
import fs from 'node:fs/promises';
import path from 'node:path';
import { isDeepStrictEqual } from 'node:util';
import { loggedMessage, notStored } from '@/main/core/errors';
import { KeyedWriteQueue } from '@/main/core/keyedWriteQueue';
import { createLogger } from '@/main/core/logging';
import { makePrivateDir } from '@/main/core/privateFiles';
import type { SessionConfig } from '@/shared/types/message';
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
  type SettledRunOutcome,
} from '@/shared/types/session';
import { localCwd } from '@/shared/utils/sessions';
import { readCliSessionJsonlRaw } from './harnessLog';
import { type BlobWriter, migrateAttachmentRefs } from './migrations/attachmentRefs';
import { type SweptBlobStore, sweepOrphanedBlobs } from './migrations/blobSweep';
import { mergeCrossLinkedStubs } from './migrations/crossLinks';
import { type MigratedPrompts, runSessionFileMigrations } from './migrations/fileMigrations';
import { runSessionMigration } from './migrations/firstLayout';
import { reconcileProjectIds, removeShadowShells } from './migrations/repairs';
import type { ParsedSession } from './parseSessionLog';
import type { ProjectStore } from './projectStore';
import { RecordKeeper } from './recordKeeper';
import {
  conversationIdOfStub,
  listDamagedFiles,
  listSessionFiles,
  readMetas,
  readSessionFile,
  readSessionText,
} from './sessionFiles';
import { MetaIndex } from './sessionMeta';
import { mergeTurnWindow, newSessionRecord, patchedRecord, reconcileProjectId, withTakenBack } from './sessionRecord';

const log = createLogger('sessionStore');

export interface SessionStatusPatch {
  status?: SessionStatus;
  needsInput?: boolean;
  needsInputSince?: number;
}

/** What a turn writes to the stored record. */
export type TurnSnapshot = Pick<
  Session,
  'id' | 'environment' | 'updatedAt' | 'lastUserPromptAt' | 'scheduledRun' | 'turnError' | 'messages'
>;

export interface SnapshotOptions {
  /** Moves the session to the top of the lists. */
  touch?: boolean;
  /** The number of stored messages when the turn began. The snapshot's messages follow them. Unset: all messages. */
  baselineMessageCount?: number;
}

export interface PromptSettings extends SessionConfig {
  /** Set if the agent refuses a choice that the user makes while the prompt is starting. The prompt then isn't sent. */
  refusal?: { name: keyof SessionConfig; error: unknown };
}

export interface ProjectSessions {
  projectId: string;
  sessions: SessionMeta[];
}

/** The fields to change, or false to leave the record unchanged. */
type Change = Partial<Session> | false;

/**
 * What happens to a change that can't be written: it is kept for later, dropped (the result is null), or fails with
 * an error about this field.
 */
type WhenUnwritten = 'keep' | 'drop' | { fail: string };

const PROMPT_RETURNED = 'Your last message did not reach the agent. It is back in the composer.';

const now = () => new Date().toISOString();

/** Returns the same list if the session already uses this model. */
const withModel = ({ messages, modelHistory }: Session, modelId?: string): Session['modelHistory'] =>
  !modelId || modelId === getSessionModel({ modelHistory })
    ? modelHistory
    : [...modelHistory, { messageIndex: messages.length, modelId }];

/** Emits `sessionMetaChanged` whenever anything changes that lists show of a session. */
export class SessionStore extends EventEmitter<{ sessionMetaChanged: [] }> {
  private readonly writeQueues = new KeyedWriteQueue();
  private readonly metaIndex = new MetaIndex(() => this.emit('sessionMetaChanged'));
  private readonly records: RecordKeeper;

  constructor(
    private readonly sessionsDir: string,
    private readonly projectStore: ProjectStore,
    /** Called when a session can't be written, and not again until a write of it has succeeded. */
    onUnsaved: (session: Session) => void = () => {},
    /** Called with a notice for the user when a damaged file was repaired. */
    onDamaged: (notice: string) => void = () => {},
  ) {
    super();
    this.records = new RecordKeeper(sessionsDir, this.metaIndex, onUnsaved, onDamaged);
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

  /** Retries unsaved records, and resolves once no write is running or queued. Awaited on exit. */
  async whenWritten(): Promise<void> {
    await this.writeQueues.idle();
    for (const id of this.records.unsavedIds()) void this.writeQueues.enqueue(id, () => this.records.retry(id));
    await this.writeQueues.idle();
  }

  // ---- Creating, reading, writing whole records

  /**
   * Creates a draft, which is listed and can be read, but is written only by its first `save`. The caller may set
   * further fields on it.
   */
  create(given: Partial<Session>): Session {
    const session = newSessionRecord(given);
    this.records.addDraft(session);
    return session;
  }

  /** Writes the record whether or not its file exists, so this can restore a deleted session. */
  save(record: Session, touch = false): Promise<Session | null> {
    return this.writeQueues.enqueue(record.id, () => {
      if (touch) record.updatedAt = now();
      return this.records.persistToDisk(record);
    });
  }

  get(id: string): Promise<Session | null> {
    return this.writeQueues.enqueue(id, () => this.records.getUnqueued(id));
  }

  /** A missing file counts as deleted. After any other error, which is thrown, the session stays. */
  delete(id: string): Promise<void> {
    return this.writeQueues.enqueue(id, async () => {
      if (isSessionId(id)) {
        await fs.rm(this.filePath(id), { force: true });
        for (const name of await listDamagedFiles(this.sessionsDir, id))
          await fs.rm(path.join(this.sessionsDir, name), { force: true });
      }
      this.evict(id);
    });
  }

  /** Removes a session from memory and from the lists, but doesn't touch its file. */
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
   * Writes a prompt to the stored record. If the snapshot has no messages, removes the prompt again, and the session
   * returns to its previous place in the lists.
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

  /** Other fields keep their stored values, which may have changed since the snapshot was taken. */
  private mergeTurn(
    { id, messages, turnError }: TurnSnapshot,
    { touch, baselineMessageCount }: SnapshotOptions,
    promptFields: (current: Session) => Partial<Session> = () => ({}),
  ): Promise<Session | null> {
    return this.mutateInQueue(id, { touch }, (record) => ({
      turnError,
      // What the agent has logged until now are this turn's settings, which aren't always the user's latest choices.
      chosenAt: { model: Date.now(), permissionMode: Date.now() },
      ...promptFields(record),
      messages: mergeTurnWindow(record.messages, messages, baselineMessageCount),
    }));
  }

  /** Returns the session as it is afterwards, whether or not it changed. */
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
      throw notStored(whenUnwritten.fail);
    });
  }

  /** Returns null and changes nothing if the title is blank. */
  async rename(id: string, title: string, isTitleUnsent?: boolean): Promise<Session | null> {
    const trimmed = title.trim();
    if (!trimmed) return null;
    return this.mutateInQueue(id, { touch: true, whenUnwritten: 'drop' }, () => ({ title: trimmed, isTitleUnsent }));
  }

  /** Stores a title that the agent has reported, unless the agent hasn't received the user's latest title yet. */
  acceptTitle(id: string, title: string): Promise<Session | null> {
    return this.mutateInQueue(
      id,
      { touch: true, whenUnwritten: 'drop' },
      ({ isTitleUnsent }) => !isTitleUnsent && { title },
    );
  }

  updateSessionId(id: string, acpSessionId: string): Promise<Session | null> {
    return this.mutateInQueue(id, {}, (record) => record.acpSessionId !== acpSessionId && { acpSessionId });
  }

  updateCwd(id: string, cwd: string): Promise<Session | null> {
    return this.mutateInQueue(id, {}, (record) => record.cwd !== cwd && { cwd });
  }

  updatePermissionMode(id: string, permissionMode: PermissionMode): Promise<Session | null> {
    const whenUnwritten = { fail: 'The permission mode' };
    return this.mutateInQueue(id, { touch: true, whenUnwritten }, (record) => {
      if (record.permissionMode === permissionMode) return false;
      return { permissionMode, chosenAt: { ...record.chosenAt, permissionMode: Date.now() } };
    });
  }

  addModelHistoryEntry(id: string, modelId: string): Promise<Session | null> {
    const whenUnwritten = { fail: 'The model' };
    return this.mutateInQueue(id, { touch: true, whenUnwritten }, (record) => {
      const modelHistory = withModel(record, modelId);
      if (modelHistory === record.modelHistory) return false;
      return { modelHistory, chosenAt: { ...record.chosenAt, model: Date.now() } };
    });
  }

  /** Takes over what the user has chosen in the agent's own interface, which only writes to its log. */
  adoptChoices(id: string, logged: ParsedSession): Promise<Session | null> {
    return this.mutateInQueue(id, {}, (record) => {
      const isNewer = (choice: 'model' | 'permissionMode') =>
        logged.messages.length > 0 && (logged.chosenAt[choice] ?? 0) > (record.chosenAt?.[choice] ?? -1);
      const permissionMode = (isNewer('permissionMode') && logged.permissionMode) || record.permissionMode;
      const modelHistory = withModel(record, isNewer('model') ? getSessionModel(logged) : undefined);
      if (permissionMode === record.permissionMode && modelHistory === record.modelHistory) return false;
      return { permissionMode, modelHistory, chosenAt: { model: Date.now(), permissionMode: Date.now() } };
    });
  }

  /** Also returns null if the queue could not be written and is only in memory. */
  async updateQueuedMessages(id: string, queuedMessages: QueuedMessage[]): Promise<Session | null> {
    const changed = await this.mutateInQueue(id, {}, () => ({ queuedMessages }));
    return this.records.isUnsaved(id) ? null : changed;
  }

  /** Removes the last prompt from the conversation if it is there, and says that it is back in the composer. */
  notePromptReturned(id: string, promptId: string): Promise<Session | null> {
    return this.mutateInQueue(id, {}, ({ messages }) => {
      const last = messages.at(-1);
      return {
        ...(last?.role === 'user' && last.messageId === promptId && { messages: messages.slice(0, -1) }),
        turnError: { text: PROMPT_RETURNED, occurredAt: now() },
      };
    });
  }

  /** Stores the steers that are still waiting, and adds to the conversation those that the agent has picked up. */
  updateWaitingSteers(id: string, waiting: string[], pickedUp: string[] = []): Promise<Session | null> {
    const waitingSteers = waiting.length > 0 ? waiting : undefined;
    const added = pickedUp.map((content) => ({ role: 'user' as const, content, timestamp: Date.now() }));
    return this.mutateInQueue(id, {}, (record) => {
      if (added.length === 0 && isDeepStrictEqual(record.waitingSteers, waitingSteers)) return false;
      return { waitingSteers, messages: [...record.messages, ...added] };
    });
  }

  updateUsage(id: string, usage: SessionUsage): Promise<Session | null> {
    return this.mutateInQueue(id, {}, (record) => !isDeepStrictEqual(record.usage, usage) && { usage });
  }

  /** Archived sessions stay unchanged. */
  updateStatus(id: string, patch: SessionStatusPatch): Promise<Session | null> {
    return this.mutateInQueue(id, {}, ({ archived, status, needsInput = false, needsInputSince }) => {
      const before = { status, needsInput, needsInputSince };
      const after = { ...before, ...patch };
      return !archived && !isDeepStrictEqual(before, after) && after;
    });
  }

  /**
   * Stores how a scheduled run ended. Its first turn decides that, and later ones change nothing. Only the reason why a
   * run could not start may be added after the failure.
   */
  settleRun(id: string, outcome: SettledRunOutcome, setupError?: string): Promise<Session | null> {
    return this.mutateInQueue(id, {}, ({ scheduledRun: run }) => {
      const explains = setupError !== undefined && run?.outcome === 'failed';
      if (!run || (run.outcome !== 'running' && !explains)) return false;
      return { scheduledRun: { ...run, outcome, ...(setupError !== undefined && { setupError }) } };
    });
  }

  /** Called when the user has seen the session. */
  clearNeedsInput(id: string): Promise<Session | null> {
    return this.updateStatus(id, { needsInput: false });
  }

  // ---- Sessions of a project, and look-ups

  getKnownProjects(): Promise<Project[]> {
    return this.projectStore.listProjects();
  }

  /** Returns the session if it belongs to the project. An outdated project id is corrected first. */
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

  /** Creates a session and writes it immediately. Throws if it can't be written. */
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

  /** Looks in the index first, then in the files that are missing from it because they have no valid environment. */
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

  /** Returns the stored text of a session, for the raw view and bug reports. */
  async readSessionJson(id: string): Promise<string | null> {
    const stored = isSessionId(id) ? await readSessionText(this.filePath(id)) : null;
    const conversationId = stored && conversationIdOfStub(stored);
    if (!conversationId) return stored;
    return (await readSessionText(this.filePath(conversationId)).catch(() => null)) ?? stored;
  }

  /** Returns the agent's log of a session as stored on disk, or null if there is none. */
  async readHarnessSessionJsonl(id: string, sessionsRoot?: string): Promise<Uint8Array | null> {
    const record = await this.get(id);
    const cwd = record && localCwd(record);
    if (!cwd || !record.acpSessionId) return null;
    return readCliSessionJsonlRaw(cwd, record.acpSessionId, sessionsRoot);
  }

  // ---- Lists

  /** Every session, with the latest activity first. */
  listMeta(): SessionMeta[] {
    return this.metaIndex.list();
  }

  findMetaSync(id: string): SessionMeta | undefined {
    return this.metaIndex.find((meta) => meta.id === id);
  }

  /** By session: the settings of the prompt that is being sent or answered. They apply instead of the stored ones. */
  readonly promptSettings = new Map<string, PromptSettings>();

  /** Returns the mode that the session's agent has to use now. A deleted session has none. */
  permissionModeOf(id: string): PermissionMode | undefined {
    const stored = this.findMetaSync(id)?.permissionMode;
    return stored && (this.promptSettings.get(id)?.permissionMode ?? stored);
  }

  listProjectSessionMetas(projectId: string): SessionMeta[] {
    return this.listMeta().filter((meta) => meta.projectId === projectId);
  }

  /** Returns a group for each known project, in order, then one for each other project id in the sessions. */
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

  /** Fills the lists at startup, from the beginning of each session file. */
  async bootstrapIndex(): Promise<void> {
    await this.ensureDir();
    this.metaIndex.fill(await readMetas(this.sessionsDir, await this.listFiles()));
  }

  // ---- Migrations of what earlier versions stored; each runs once, before anything else reads or writes sessions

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

  runSessionFileMigrations(unsent: MigratedPrompts): Promise<Map<string, number>> {
    return runSessionFileMigrations(this.sessionsDir, unsent);
  }

  migrateAttachmentRefs(blobStore: BlobWriter): Promise<number> {
    return migrateAttachmentRefs(this.sessionsDir, blobStore);
  }

  /**
   * Call this while nothing writes sessions. The sweep waits for `start`. As soon as a session or a blob is written, it
   * stops until the next startup.
   */
  async sweepOrphanedBlobs(
    blobStore: SweptBlobStore,
    start: Promise<unknown>,
    usedElsewhere: () => string,
    now = Date.now(),
  ): Promise<number> {
    const writesStarted = () => this.records.writesStarted + blobStore.writesStarted;
    const before = writesStarted();
    await start;
    return sweepOrphanedBlobs(this.sessionsDir, blobStore, () => writesStarted() !== before, usedElsewhere, now);
  }

  dispose(): void {
    this.records.clear();
    this.metaIndex.clear();
  }
}

// Session records as they come from and go to their files: new ones, patches, healing of old ones, the place of the
// conversation, and how the messages of a running turn join the stored ones.
import { randomUUID } from 'node:crypto';
import { createLogger } from '@/main/core/logging';
import { MULTI_MODEL_ID } from '@/shared/constants/models';
import type { Project } from '@/shared/types/project';
import {
  DEFAULT_PERMISSION_MODE,
  DEFAULT_SESSION_BOARD_FIELDS,
  LEGACY_CODE_MODE,
  LOCAL_SESSION_ENVIRONMENT,
  isAppMode,
  isPermissionMode,
  scheduledRunMarkerSchema,
  sessionUsageSchema,
  type CodeMode,
  type ScheduledRunMarker,
  type Session,
  type SessionEnvironment,
  type SessionScope,
} from '@/shared/types/session';
import {
  readStoredMessages,
  storedModelHistorySchema,
  storedQueueSchema,
  storedSteersSchema,
  storedTakenBackSchema,
} from '@/shared/types/storedMessages';
import type { ChatMessage } from '@/shared/types/transcript';
import { storedTurnErrorSchema } from '@/shared/types/turnError';

const log = createLogger('sessionStore');

/** A record as a file holds it: of any age, unchecked. */
export type RawSession = Record<string, unknown>;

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
  scheduledRun?: ScheduledRunMarker;
}

/** The agent's own interface would work in the folders of this machine: a session elsewhere is always a chat. */
export const codeModeIn = (environment: SessionEnvironment | undefined, codeMode: CodeMode): CodeMode =>
  environment?.kind === 'remote' ? 'chat' : codeMode;

/** Of a session that was made from one of the agent's logs. Other sessions have their first prompt there. */
export const IMPORTED_DESCRIPTION = 'Imported from a harness log by session search';

/** Null, like an absent value, leaves a field as it is. */
export type SessionPatch = { [Key in Exclude<keyof Session, 'createdAt' | 'updatedAt'>]?: Session[Key] | null };

/** The keys stand in the order that they have in the file. */
export function newSessionRecord(input: CreateSessionInput): Session {
  const createdAt = new Date().toISOString();
  const { environment = LOCAL_SESSION_ENVIRONMENT } = input;
  const { status, archived, pinned, commits, files, additions, deletions, ...board } = DEFAULT_SESSION_BOARD_FIELDS;
  return {
    id: randomUUID(),
    acpSessionId: input.acpSessionId,
    title: input.title ?? 'New conversation',
    createdAt,
    updatedAt: createdAt,
    lastUserPromptAt: undefined,
    scope: input.scope,
    projectId: input.projectId ?? '',
    repo: input.repo ?? '',
    environment,
    description: input.description ?? board.description,
    status,
    blockedBy: [],
    permissionMode: isPermissionMode(input.permissionMode) ? input.permissionMode : DEFAULT_PERMISSION_MODE,
    model: input.model ?? board.model,
    codeMode: codeModeIn(environment, input.codeMode ?? board.codeMode),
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
    scheduledRun: input.scheduledRun,
    messages: [],
  };
}

/** A patch counts as activity, unless it only changes whether the session is archived. */
export function patchedRecord(current: Session, patch: SessionPatch): Session {
  const given = Object.entries(patch).filter(([, value]) => value !== undefined && value !== null);
  const isArchiveOnly = given.length === 1 && typeof patch.archived === 'boolean';
  return {
    ...current,
    ...Object.fromEntries(given),
    ...(patch.permissionMode && { chosenAt: { ...current.chosenAt, permissionMode: Date.now() } }),
    codeMode: codeModeIn(current.environment, patch.codeMode ?? current.codeMode),
    createdAt: current.createdAt,
    updatedAt: isArchiveOnly ? current.updatedAt : new Date().toISOString(),
  };
}

/** Every field of a session that lists show stands before this key, so that they are found in the file's head. */
export function messagesLast<T extends { messages?: unknown }>(record: T): T {
  const { messages, ...rest } = record;
  return { ...rest, messages } as T;
}

export const scopeOf = ({ scope, mode }: RawSession): SessionScope => [scope, mode].find(isAppMode) ?? 'code';

/** The mode in which several models shared a session was once stored as "multi". */
export const healModelId = <T>(modelId: T): T | typeof MULTI_MODEL_ID =>
  modelId === 'multi' ? MULTI_MODEL_ID : modelId;

/** The marker with exactly its own fields, or nothing when it is not whole. */
export function validScheduledRunMarker(value: unknown): ScheduledRunMarker | undefined {
  const parsed = scheduledRunMarkerSchema.safeParse(value);
  if (!parsed.success) return undefined;
  const { setupError, ...marker } = parsed.data;
  return setupError === undefined ? marker : { ...marker, setupError };
}

/** Heals a record read from a file: changes the given object and returns it as a `Session`. */
export function normalizeSession(raw: RawSession): Session {
  const setMissing = (key: string, value: unknown) => {
    if (raw[key] === undefined || raw[key] === null) raw[key] = value;
  };

  for (const key of ['title', 'description', 'model', 'cwd', 'acpSessionId']) {
    if (typeof raw[key] !== 'string') delete raw[key];
  }
  for (const key of ['createdAt', 'updatedAt']) if (typeof raw[key] === 'object') delete raw[key];
  raw.scope = scopeOf(raw);
  setMissing('id', raw.conversationId ?? randomUUID());
  if (typeof raw.sessionId === 'string') setMissing('acpSessionId', raw.sessionId);

  setMissing('environment', LOCAL_SESSION_ENVIRONMENT);
  setMissing('permissionMode', DEFAULT_PERMISSION_MODE);
  setMissing('blockedBy', []);
  if (raw.reviewReason === 'needs-input') raw.needsInput = true;
  const since = [raw.needsInputSince, raw.reviewSince].find((value) => typeof value === 'number');
  if (since === undefined) delete raw.needsInputSince;
  else raw.needsInputSince = since;
  for (const gone of ['reviewReason', 'reviewSince', 'deliveryMode', 'prs']) delete raw[gone];

  // In a record of that age the description is no first prompt that the agent's terminal has still to begin with.
  if (!raw.codeMode) setMissing('lastUserPromptAt', raw.createdAt);
  setMissing('codeMode', LEGACY_CODE_MODE);
  for (const [key, value] of Object.entries(DEFAULT_SESSION_BOARD_FIELDS)) setMissing(key, value);
  raw.model = healModelId(raw.model);
  setMissing('title', '');
  setMissing('baseRef', '');
  setMissing('isWorktree', false);
  setMissing('projectId', '');
  setMissing('repo', '');

  raw.messages = readStoredMessages(raw.messages);
  raw.modelHistory = storedModelHistorySchema
    .parse(raw.modelHistory)
    .map((entry) => ({ ...entry, modelId: healModelId(entry.modelId) }));
  if (raw.queuedMessages !== undefined) raw.queuedMessages = storedQueueSchema.parse(raw.queuedMessages);
  if (typeof raw.isLastPromptUnsent !== 'boolean') delete raw.isLastPromptUnsent;
  if (raw.waitingSteers !== undefined) raw.waitingSteers = storedSteersSchema.parse(raw.waitingSteers);
  if (raw.takenBack !== undefined) raw.takenBack = storedTakenBackSchema.parse(raw.takenBack);
  if (raw.usage !== undefined && !sessionUsageSchema.safeParse(raw.usage).success) delete raw.usage;
  if (raw.turnError !== undefined) raw.turnError = storedTurnErrorSchema.safeParse(raw.turnError).data;
  if (raw.scheduledRun !== undefined) {
    const marker = validScheduledRunMarker(raw.scheduledRun);
    if (marker) raw.scheduledRun = marker;
    else delete raw.scheduledRun;
  }
  const session = raw as unknown as Session;
  session.codeMode = codeModeIn(session.environment, session.codeMode);
  return session;
}

/** Adds the prompt that follows the first `baselineMessageCount` messages to those that went back to the composer. */
export function withTakenBack({ takenBack = [], messages }: Session, baselineMessageCount: number) {
  const from = messages[baselineMessageCount]?.timestamp;
  return from === undefined ? takenBack : [...takenBack, { from, to: Date.now() }];
}

/** The stored messages from before the turn, followed by the turn's own. */
export function mergeTurnWindow(
  persisted: readonly ChatMessage[],
  turn: readonly ChatMessage[],
  baselineMessageCount: number,
): ChatMessage[] {
  if (baselineMessageCount > persisted.length) {
    log.warn(
      { baselineMessageCount, persistedLength: persisted.length },
      'mergeTurnWindow: baseline beyond persisted history; keeping persisted tail',
    );
  }
  return [...persisted.slice(0, baselineMessageCount), ...turn];
}

/** Gives a record the id of the project that it was made for, as far as its repository or name still tells. */
export function reconcileProjectId(
  session: Pick<Session, 'projectId' | 'repo' | 'project'>,
  projects: readonly Project[],
): void {
  const { repo, project } = session;
  const named = [project, repo].filter(Boolean);
  const found =
    projects.find(({ id }) => named.includes(id)) ??
    (repo ? projects.find(({ repository }) => repository === repo) : undefined) ??
    (project ? projects.find(({ name }) => name === project) : undefined) ??
    projects.find(({ id }) => id === session.projectId);
  if (found) {
    session.projectId = found.id;
    return;
  }
  const endingInRepo = repo ? projects.filter(({ repository }) => repository.endsWith(`/${repo}`)) : [];
  if (endingInRepo.length === 1) session.projectId = endingInRepo[0]!.id;
}

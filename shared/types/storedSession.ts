// The record of a session as it is read from its file, whatever version of the application wrote it. An unusable member
// counts as missing and gets its default, and members that only another version knows are kept.
import { z } from 'zod';
import { AUTO_MODEL_REF, MULTI_MODEL_ID } from '@/shared/constants/models';
import { ifUsable, openRecord, usableItems } from '@/shared/utils/tolerant';
import {
  DEFAULT_PERMISSION_MODE,
  LEGACY_CODE_MODE,
  LOCAL_SESSION_ENVIRONMENT,
  sessionSchema,
  takenBackSchema,
  UNLISTED_MEMBERS,
  type CodeMode,
  type Session,
  type SessionEnvironment,
  type SessionMeta,
} from './session';
import { storedMessagesSchema, storedQueueSchema } from './storedMessages';

/** A record as a file holds it: of any age, unchecked. */
export type RawSession = Record<string, unknown>;

/** Every member that a session cannot be without has one, or the sessions from before it would be lost. */
const DEFAULTS: Omit<Session, 'id' | 'environment' | 'messages'> = {
  title: '',
  createdAt: '',
  updatedAt: '',
  scope: 'code',
  projectId: '',
  repo: '',
  description: '',
  status: 'backlog',
  blockedBy: [],
  permissionMode: DEFAULT_PERMISSION_MODE,
  model: AUTO_MODEL_REF,
  codeMode: LEGACY_CODE_MODE,
  archived: false,
  pinned: false,
  commits: 0,
  files: 0,
  additions: 0,
  deletions: 0,
  baseRef: '',
  isWorktree: false,
  modelHistory: [],
};

/** Old records hold times as numbers; whoever compares them reads both. */
const time = z.string().or(z.number());

const members = sessionSchema.extend({
  createdAt: time,
  updatedAt: time,
  lastUserPromptAt: time.optional(),
  baseRef: z.string(),
  modelHistory: usableItems(
    openRecord({ modelId: z.string().transform(healModelId), messageIndex: z.number().catch(0) }),
  ),
  queuedMessages: storedQueueSchema.optional(),
  waitingSteers: usableItems(z.string()).optional(),
  takenBack: usableItems(takenBackSchema).optional(),
});

const listedSession = members.omit(UNLISTED_MEMBERS);
export const LISTED_MEMBERS = Object.keys(listedSession.shape) as (keyof SessionMeta)[];

/** What earlier versions knew, and no version needs. */
const gone = ifUsable(z.never());
const storedSession = openRecord({
  ...members.shape,
  id: z.string().catch(() => crypto.randomUUID()),
  // One that only a later version knows stays in the record, but the lists leave its session out.
  environment: z.custom<SessionEnvironment>(),
  reviewReason: gone,
  reviewSince: gone,
  deliveryMode: gone,
  prs: gone,
  messages: storedMessagesSchema,
});

/** What earlier versions called some members. */
const OLD_NAMES = { conversationId: 'id', sessionId: 'acpSessionId', mode: 'scope', reviewSince: 'needsInputSince' };

/** The mode in which several models shared a session was once stored as "multi". */
function healModelId<T>(modelId: T): T | typeof MULTI_MODEL_ID {
  return modelId === 'multi' ? MULTI_MODEL_ID : modelId;
}

/** Changes the given record: with thousands of them at each start, copies would take longer than the reading. */
function read<Schema extends z.ZodType>(schema: Schema, raw: RawSession): z.output<Schema> | undefined {
  for (const [old, name] of Object.entries(OLD_NAMES)) if (old in raw) raw[name] ??= raw[old];
  if (raw.reviewReason === 'needs-input') raw.needsInput = true;
  // In a record of that age the description is no first prompt that the agent's terminal has still to begin with.
  if (!raw.codeMode) raw.lastUserPromptAt ??= raw.createdAt;
  raw.model = healModelId(raw.model);
  raw.environment ??= LOCAL_SESSION_ENVIRONMENT;
  raw.codeMode = codeModeIn(raw.environment as SessionEnvironment, raw.codeMode as CodeMode);
  const defaults: RawSession = DEFAULTS;
  for (const key in defaults) raw[key] ??= defaults[key];
  const parsed = schema.safeParse(raw);
  if (parsed.success) return parsed.data;
  for (const { path } of parsed.error.issues) raw[String(path[0])] = defaults[String(path[0])];
  return schema.safeParse(raw).data;
}

export const readSession = (raw: RawSession): Session => read(storedSession, raw) as unknown as Session;

/** What lists know of a stored session; nothing without an id or a known environment. */
export const readListedSession = (raw: RawSession): SessionMeta | undefined =>
  read(listedSession, raw) as SessionMeta | undefined;

/** The agent's own interface would work in the folders of this machine: a session elsewhere is always a chat. */
export const codeModeIn = (environment: SessionEnvironment, codeMode: CodeMode): CodeMode =>
  environment.kind === 'remote' ? 'chat' : codeMode;

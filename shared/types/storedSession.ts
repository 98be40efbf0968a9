// Reads a session's record from its file, whichever version of the application wrote it. Invalid fields are replaced
// by their defaults, and fields that only another version knows are kept.
import { z } from 'zod';
import { AUTO_MODEL_REF, MULTI_MODEL_ID } from '@/shared/constants/models';
import { asEpochMs } from '@/shared/utils/timestamps';
import { openRecord, usableItems } from '@/shared/utils/tolerant';
import {
  DEFAULT_PERMISSION_MODE,
  LEGACY_CODE_MODE,
  LOCAL_SESSION_ENVIRONMENT,
  sessionSchema,
  takenBackSchema,
  UNLISTED_FIELDS,
  type CodeMode,
  type Session,
  type SessionEnvironment,
  type SessionMeta,
} from './session';
import { storedMessagesSchema, storedQueueSchema } from './storedMessages';

/** A record as read from a file: unchecked, and from any version. */
export type RawSession = Record<string, unknown>;

/** Every required field needs a default. Otherwise sessions from before the field existed could not be read. */
const DEFAULTS: Partial<Session> & Omit<Session, 'id' | 'environment'> = {
  title: '',
  createdAt: '',
  updatedAt: '',
  scope: 'code',
  projectId: '',
  repo: '',
  firstPrompt: '',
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
  messages: [],
};

const MEMBERS: Record<keyof Session, z.ZodType> = {
  ...sessionSchema.shape,
  baseRef: z.string(),
  // In these lists, an invalid item is dropped without losing the others.
  blockedBy: usableItems(z.string()).catch(() => []),
  modelHistory: usableItems(
    openRecord({ modelId: z.string().transform(migrateModelId), messageIndex: z.number().catch(0) }),
  ).catch(() => []),
  queuedMessages: storedQueueSchema.optional(),
  waitingSteers: usableItems(z.string()).optional(),
  takenBack: usableItems(takenBackSchema).optional(),
  messages: storedMessagesSchema,
};
const FIELD_NAMES = Object.keys(MEMBERS) as (keyof Session)[];
export const LISTED_FIELDS = FIELD_NAMES.filter((name) => !(name in UNLISTED_FIELDS)) as (keyof SessionMeta)[];

/** Names that earlier versions used for some fields. */
export const OLD_NAMES = {
  conversationId: 'id',
  sessionId: 'acpSessionId',
  mode: 'scope',
  reviewSince: 'needsInputSince',
  description: 'firstPrompt',
};
/** Earlier versions gave this description to sessions that were created from one of the agent's logs. */
const IMPORTED = 'Imported from a harness log by session search';
/** Fields of earlier versions that are no longer needed. */
const DROPPED = ['description', 'reviewReason', 'reviewSince', 'deliveryMode', 'prs'];

/** Earlier versions stored "multi" for the mode in which several models shared a session. */
function migrateModelId<T>(modelId: T): T | typeof MULTI_MODEL_ID {
  return modelId === 'multi' ? MULTI_MODEL_ID : modelId;
}

/** Modifies the record in place, because copying thousands of records at each startup would take too long. */
function migrateRecord(raw: RawSession): void {
  for (const [old, name] of Object.entries(OLD_NAMES)) if (old in raw) raw[name] ??= raw[old];
  if (raw.reviewReason === 'needs-input') raw.needsInput = true;
  if (raw.firstPrompt === IMPORTED) raw.firstPrompt = '';
  // In records this old, `firstPrompt` is only a description. Mark the session as already prompted, so that the agent's
  // terminal doesn't send the description as its first prompt.
  if (!raw.codeMode) raw.lastUserPromptAt ??= raw.createdAt;
  for (const name of ['createdAt', 'updatedAt', 'lastUserPromptAt']) {
    const time = asEpochMs(raw[name]);
    if (time !== undefined) raw[name] = new Date(time).toISOString();
  }
  raw.model = migrateModelId(raw.model);
  raw.environment ??= LOCAL_SESSION_ENVIRONMENT;
  raw.codeMode = codeModeIn(raw.environment as SessionEnvironment, raw.codeMode as CodeMode);
}

/** Omits fields that are missing or invalid and have no default. */
function usableFields<Name extends keyof Session>(
  raw: RawSession,
  names: readonly Name[],
): Partial<Pick<Session, Name>> {
  const usable: RawSession = {};
  for (const name of names) {
    const fallback = DEFAULTS[name];
    const value = raw[name] ?? fallback;
    // Most fields have their default value, which needs no validation. Lists still go through the schema, because it
    // copies them.
    const isDefault = value === fallback && typeof value !== 'object';
    const member = isDefault ? value : (MEMBERS[name].safeParse(value).data ?? fallback);
    if (member !== undefined) usable[name] = member;
  }
  return usable as Partial<Pick<Session, Name>>;
}

export function readSession(raw: RawSession): Session {
  migrateRecord(raw);
  const foreign = Object.entries(raw).filter(([name]) => !(name in MEMBERS || DROPPED.includes(name)));
  const session = { ...usableFields(raw, FIELD_NAMES), ...Object.fromEntries(foreign) } as Session;
  session.id ??= crypto.randomUUID();
  // Keep an environment that only a newer version knows. Lists omit such a session.
  session.environment ??= raw.environment as SessionEnvironment;
  return session;
}

/** Reads the fields that lists need. Returns undefined if the id or a known environment is missing. */
export function readListedSession(raw: RawSession): SessionMeta | undefined {
  migrateRecord(raw);
  const listed = usableFields(raw, LISTED_FIELDS);
  return listed.id !== undefined && listed.environment ? (listed as SessionMeta) : undefined;
}

/** The agent's own terminal interface works in folders on this machine, so a remote session is always a chat. */
export const codeModeIn = (environment: SessionEnvironment, codeMode: CodeMode): CodeMode =>
  environment.kind === 'remote' ? 'chat' : codeMode;

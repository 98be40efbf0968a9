// The record of a session as it is read from its file, whatever version of the application wrote it. An unusable member
// counts as missing and gets its default, and members that only another version knows are kept.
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
  UNLISTED_MEMBERS,
  type CodeMode,
  type Session,
  type SessionEnvironment,
  type SessionMeta,
} from './session';
import { storedMessagesSchema, storedQueueSchema } from './storedMessages';

/** A record as a file holds it: of any age, unchecked. */
export type RawSession = Record<string, unknown>;

/** Every required member needs one, or sessions stored before the member existed could not be read. */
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
  // Of these lists, each item may be unusable by itself.
  blockedBy: usableItems(z.string()).catch(() => []),
  modelHistory: usableItems(
    openRecord({ modelId: z.string().transform(healModelId), messageIndex: z.number().catch(0) }),
  ).catch(() => []),
  queuedMessages: storedQueueSchema.optional(),
  waitingSteers: usableItems(z.string()).optional(),
  takenBack: usableItems(takenBackSchema).optional(),
  messages: storedMessagesSchema,
};
const MEMBER_NAMES = Object.keys(MEMBERS) as (keyof Session)[];
export const LISTED_MEMBERS = MEMBER_NAMES.filter((name) => !(name in UNLISTED_MEMBERS)) as (keyof SessionMeta)[];

/** What earlier versions called some members. */
export const OLD_NAMES = {
  conversationId: 'id',
  sessionId: 'acpSessionId',
  mode: 'scope',
  reviewSince: 'needsInputSince',
  description: 'firstPrompt',
};
/** Once the description of a session that was made from one of the agent's logs. */
const IMPORTED = 'Imported from a harness log by session search';
/** Earlier versions knew these too, and no version needs them. */
const DROPPED = ['description', 'reviewReason', 'reviewSince', 'deliveryMode', 'prs'];

/** The mode in which several models shared a session was once stored as "multi". */
function healModelId<T>(modelId: T): T | typeof MULTI_MODEL_ID {
  return modelId === 'multi' ? MULTI_MODEL_ID : modelId;
}

/** Changes the given record: with thousands of them at each start, copies would take longer than the reading. */
function bringUpToDate(raw: RawSession): void {
  for (const [old, name] of Object.entries(OLD_NAMES)) if (old in raw) raw[name] ??= raw[old];
  if (raw.reviewReason === 'needs-input') raw.needsInput = true;
  if (raw.firstPrompt === IMPORTED) raw.firstPrompt = '';
  // Or the agent's terminal would begin with the description that a record of that age has.
  if (!raw.codeMode) raw.lastUserPromptAt ??= raw.createdAt;
  for (const name of ['createdAt', 'updatedAt', 'lastUserPromptAt']) {
    const time = asEpochMs(raw[name]);
    if (time !== undefined) raw[name] = new Date(time).toISOString();
  }
  raw.model = healModelId(raw.model);
  raw.environment ??= LOCAL_SESSION_ENVIRONMENT;
  raw.codeMode = codeModeIn(raw.environment as SessionEnvironment, raw.codeMode as CodeMode);
}

/** Leaves out what is missing or unusable and has no default. */
function usableMembers<Name extends keyof Session>(
  raw: RawSession,
  names: readonly Name[],
): Partial<Pick<Session, Name>> {
  const usable: RawSession = {};
  for (const name of names) {
    const fallback = DEFAULTS[name];
    const value = raw[name] ?? fallback;
    // Most members have their default. Only lists need a copy of it, which the schema makes.
    const isDefault = value === fallback && typeof value !== 'object';
    const member = isDefault ? value : (MEMBERS[name].safeParse(value).data ?? fallback);
    if (member !== undefined) usable[name] = member;
  }
  return usable as Partial<Pick<Session, Name>>;
}

export function readSession(raw: RawSession): Session {
  bringUpToDate(raw);
  const foreign = Object.entries(raw).filter(([name]) => !(name in MEMBERS || DROPPED.includes(name)));
  const session = { ...usableMembers(raw, MEMBER_NAMES), ...Object.fromEntries(foreign) } as Session;
  session.id ??= crypto.randomUUID();
  // One that only a later version knows stays, but the lists leave its session out.
  session.environment ??= raw.environment as SessionEnvironment;
  return session;
}

/** What lists know of a stored session; nothing without an id or a known environment. */
export function readListedSession(raw: RawSession): SessionMeta | undefined {
  bringUpToDate(raw);
  const listed = usableMembers(raw, LISTED_MEMBERS);
  return listed.id !== undefined && listed.environment ? (listed as SessionMeta) : undefined;
}

/** The agent's own interface would work in the folders of this machine: a session elsewhere is always a chat. */
export const codeModeIn = (environment: SessionEnvironment, codeMode: CodeMode): CodeMode =>
  environment.kind === 'remote' ? 'chat' : codeMode;

// The record of one session, its projection for lists, and the parts that come from files or over the bridge.
import { z } from 'zod';
import { baseRefSchema } from '@/shared/utils/gitRefs';
import { fileAttachmentSchema } from './attachment';
import type { ChatMessage, TodoItem } from './transcript';
import { storedTurnErrorSchema, type TurnError } from './turnError';

/** The three modes of the application; a session belongs to one of them. */
export const APP_MODES = ['chat', 'design', 'code'] as const;
export const sessionScopeSchema = z.enum(APP_MODES);
export type SessionScope = z.infer<typeof sessionScopeSchema>;
export type AppMode = SessionScope;
export const DEFAULT_APP_MODE: AppMode = 'chat';
export const isAppMode = (value: unknown): value is AppMode => (APP_MODES as readonly unknown[]).includes(value);

export const PERMISSION_MODE_VALUES = ['default', 'plan', 'auto', 'yolo'] as const;
export const permissionModeSchema = z.enum(PERMISSION_MODE_VALUES);
export type PermissionMode = z.infer<typeof permissionModeSchema>;
export const DEFAULT_PERMISSION_MODE: PermissionMode = 'default';
export const isPermissionMode = (value: unknown): value is PermissionMode =>
  (PERMISSION_MODE_VALUES as readonly unknown[]).includes(value);

export const SESSION_STATUSES = ['backlog', 'in-progress', 'review', 'closed'] as const;
export const sessionStatusSchema = z.enum(SESSION_STATUSES);
export type SessionStatus = z.infer<typeof sessionStatusSchema>;

/** How a code session runs: as the command-line agent in a terminal, or as a chat. */
export const CODE_MODES = ['cli', 'chat'] as const;
export const codeModeSchema = z.enum(CODE_MODES);
export type CodeMode = z.infer<typeof codeModeSchema>;
export const DEFAULT_CODE_MODE: CodeMode = 'chat';
/** Sessions stored before the choice existed ran in the terminal. */
export const LEGACY_CODE_MODE: CodeMode = 'cli';

/**
 * Ids name files, and a longer name could not be written. They are also keys of plain records, all of which seem to hold
 * "constructor" and its like already.
 */
const SESSION_ID = /^[A-Za-z0-9_-]{1,200}$/;
export const isSessionId = (value: unknown): value is string =>
  typeof value === 'string' && SESSION_ID.test(value) && !(value in Object.prototype);

/** Where a session runs. */
export const sessionEnvironmentSchema = z.discriminatedUnion('kind', [
  z.strictObject({ kind: z.literal('local') }),
  z.strictObject({ kind: z.literal('remote'), workspaceId: z.string().trim().min(1) }),
]);
export type SessionEnvironment = z.infer<typeof sessionEnvironmentSchema>;
export const LOCAL_SESSION_ENVIRONMENT: SessionEnvironment = Object.freeze({ kind: 'local' });

export const isRemoteSession = (session: { environment?: SessionEnvironment } | undefined): boolean =>
  session?.environment?.kind === 'remote';

/** Tokens of the context window in use, and the window's size. */
export const sessionUsageSchema = z.object({ used: z.number().nonnegative(), size: z.number().positive() });
export type SessionUsage = z.infer<typeof sessionUsageSchema>;

/** From this index of the messages on, the session used this model. */
const modelHistoryEntrySchema = z.object({ messageIndex: z.number(), modelId: z.string() });
export type ModelHistoryEntry = z.infer<typeof modelHistoryEntrySchema>;

/** An attachment as records hold it: old ones may carry more inline text than a new message may. */
export const storedAttachmentSchema = fileAttachmentSchema.extend({ content: z.string().optional() });

/** A prompt that waits for the running turn to end, with the model and mode of the moment it was queued. */
export const queuedMessageSchema = z.object({
  id: z.string().min(1),
  prompt: z.string().min(1),
  attachments: z.array(storedAttachmentSchema),
  modelId: z.string().min(1),
  permissionMode: permissionModeSchema,
  /** Epoch milliseconds. */
  queuedAt: z.number(),
});
export type QueuedMessage = z.infer<typeof queuedMessageSchema>;

export const takenBackSchema = z.object({ from: z.number(), to: z.number() });

export const SETTLED_RUN_OUTCOMES = ['succeeded', 'failed'] as const;
export type SettledRunOutcome = (typeof SETTLED_RUN_OUTCOMES)[number];

/** Marks a session as a run of a scheduled task. */
export const scheduledRunMarkerSchema = z.object({
  taskId: z.string().min(1),
  taskName: z.string(),
  scheduledFor: z.number(),
  /** When the run's session expires under the task's retention; null for never. */
  expiresAt: z.number().nullable(),
  /** The user has sent a message into the run. */
  replied: z.boolean(),
  outcome: z.enum(['running', ...SETTLED_RUN_OUTCOMES]),
  setupError: z.string().optional().catch(undefined),
});
export type ScheduledRunMarker = z.infer<typeof scheduledRunMarkerSchema>;

/**
 * The members of a session, in the order in which its file has them. `storedSession.ts` reads old and damaged files with
 * this schema, and the inputs of the operations that create and change sessions are picks of it. Times are ISO texts
 * unless said otherwise.
 */
export const sessionSchema = z.object({
  id: z.string(),
  /** The harness's id of the conversation; it also names the harness's log. */
  acpSessionId: z.string().optional(),
  title: z.string(),
  createdAt: z.string(),
  updatedAt: z.string(),
  lastUserPromptAt: z.string().optional(),
  scope: sessionScopeSchema,
  /** Empty for none. */
  projectId: z.string(),
  repo: z.string(),
  /** Project name in records of the first storage layout. */
  project: z.string().optional(),
  environment: sessionEnvironmentSchema,
  /** The prompt that the session was made with, whether or not it has been sent. Empty for none. */
  firstPrompt: z.string(),
  status: sessionStatusSchema,
  blockedBy: z.array(z.string()),
  permissionMode: permissionModeSchema,
  model: z.string(),
  codeMode: codeModeSchema,
  archived: z.boolean(),
  pinned: z.boolean(),
  commits: z.number(),
  files: z.number(),
  additions: z.number(),
  deletions: z.number(),
  /** The git ref that a worktree begins at; empty for none. */
  baseRef: baseRefSchema,
  isWorktree: z.boolean(),
  modelHistory: z.array(modelHistoryEntrySchema),
  cwd: z.string().optional(),
  scheduledRun: scheduledRunMarkerSchema.optional(),
  /** The session waits for the user; stays set until seen. */
  needsInput: z.boolean().optional(),
  /** Epoch milliseconds. */
  needsInputSince: z.number().optional(),
  queuedMessages: z.array(queuedMessageSchema).optional(),
  /** What was written into the running turn and the agent has not taken up. */
  waitingSteers: z.array(z.string()).optional(),
  /** The last message is a prompt that is still on its way to the agent, or never got there. */
  isLastPromptUnsent: z.boolean().optional(),
  /** When model and mode were last chosen, in epoch milliseconds: the harness's log may know an older or a newer choice. */
  chosenAt: z.object({ model: z.number().optional(), permissionMode: z.number().optional() }).optional(),
  /**
   * For each prompt that went back to the composer, when it was sent and when it was taken back, in epoch milliseconds.
   * The harness's log may still have it.
   */
  takenBack: z.array(takenBackSchema).optional(),
  /** How the last turn failed: an agent that has died does not write it into its log. */
  turnError: storedTurnErrorSchema.optional(),
  usage: sessionUsageSchema.optional(),
});

/** One session, stored as one file. */
export type Session = z.infer<typeof sessionSchema> & { messages: ChatMessage[] };

const text = z.string().min(1);

/** What the page sends to create a session in a project. */
export const createSessionSchema = sessionSchema
  .pick({ scope: true, firstPrompt: true, model: true, repo: true, environment: true, baseRef: true })
  .partial()
  .extend({
    projectId: text,
    title: text,
    isWorktree: z.boolean(),
    /** One that is not known here becomes the default. */
    permissionMode: permissionModeSchema.optional().catch(undefined),
  });

/** What the page sends to create a session that may belong to no project. Its title comes from the first prompt. */
export const newSessionSchema = createSessionSchema
  .pick({ scope: true, environment: true, baseRef: true, isWorktree: true })
  .extend({ projectId: z.string().optional() });

const idIfGiven = z
  .string()
  .nullish()
  .transform((id) => id ?? undefined);

/** What the page may change in a session. Null leaves an id as it is. */
export const sessionPatchSchema = sessionSchema
  .pick({
    title: true,
    firstPrompt: true,
    permissionMode: true,
    codeMode: true,
    model: true,
    archived: true,
    pinned: true,
  })
  .extend({ id: idIfGiven, acpSessionId: idIfGiven })
  .partial()
  .strict();

/** Lists do not need these members. */
export const UNLISTED_MEMBERS = {
  firstPrompt: true,
  files: true,
  additions: true,
  deletions: true,
  repo: true,
  project: true,
  blockedBy: true,
  modelHistory: true,
  queuedMessages: true,
  waitingSteers: true,
  isLastPromptUnsent: true,
  chosenAt: true,
  takenBack: true,
  turnError: true,
  messages: true,
} as const;
/** What lists know of a session. */
export type SessionMeta = Omit<Session, keyof typeof UNLISTED_MEMBERS>;

/** The model that a session uses now: that of its last history entry. */
export const getSessionModel = (session: { modelHistory?: readonly ModelHistoryEntry[] }): string | undefined =>
  session.modelHistory?.at(-1)?.modelId;

/** The settings and leftovers of a session that its page gets together with the conversation. */
export interface LoadMessagesContext {
  permissionMode: PermissionMode;
  modelId?: string;
  modelHistory: ModelHistoryEntry[];
  cwd?: string;
  usage?: SessionUsage;
  /** The last turn's failure; absent once the user has prompted again. */
  turnError?: TurnError;
  queuedMessages?: QueuedMessage[];
  todos?: TodoItem[];
}

// A session's record, the reduced form for lists, and the schemas for data from files and from the page.
import { z } from 'zod';
import { baseRefSchema } from '@/shared/utils/gitRefs';
import { fileAttachmentSchema } from './attachment';
import type { ChatMessage, TodoItem } from './transcript';
import { storedTurnErrorSchema, type TurnError } from './turnError';

/** The three modes of the application. Each session belongs to one of them. */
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

/** How a code session runs: in the agent's own terminal interface, or as a chat. */
export const CODE_MODES = ['cli', 'chat'] as const;
export const codeModeSchema = z.enum(CODE_MODES);
export type CodeMode = z.infer<typeof codeModeSchema>;
export const DEFAULT_CODE_MODE: CodeMode = 'chat';
/** Sessions that were stored before this setting existed ran in the terminal. */
export const LEGACY_CODE_MODE: CodeMode = 'cli';

/**
 * Session ids are used as file names, which limits their length. They are also keys of plain records, so names that
 * every object inherits, such as "constructor", are not allowed.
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

/** Number of tokens used in the context window, and the size of that window. */
export const sessionUsageSchema = z.object({ used: z.number().nonnegative(), size: z.number().positive() });
export type SessionUsage = z.infer<typeof sessionUsageSchema>;

/** The session used this model from the message with this index onwards. */
const modelHistoryEntrySchema = z.object({ messageIndex: z.number(), modelId: z.string() });
export type ModelHistoryEntry = z.infer<typeof modelHistoryEntrySchema>;

/** An attachment in a stored record. Old ones may contain more inline text than new messages can. */
export const storedAttachmentSchema = fileAttachmentSchema.extend({ content: z.string().optional() });

/** A prompt that waits for the running turn to end, with the model and mode that were selected when it was queued. */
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
  /** When the task's retention setting deletes the run's session; null means never. */
  expiresAt: z.number().nullable(),
  /** The user has sent a message in this session. */
  replied: z.boolean(),
  outcome: z.enum(['running', ...SETTLED_RUN_OUTCOMES]),
  setupError: z.string().optional().catch(undefined),
});
export type ScheduledRunMarker = z.infer<typeof scheduledRunMarkerSchema>;

/**
 * The fields of a session, in the order in which they are stored in its file. `storedSession.ts` reads old and damaged
 * files with this schema, and the inputs of the operations that create and change sessions are derived from it. Times
 * are ISO strings unless stated otherwise.
 */
export const sessionSchema = z.object({
  id: z.string(),
  /** The agent's id for the conversation. The agent's log file is also named after it. */
  acpSessionId: z.string().optional(),
  title: z.string(),
  /** The user has chosen the title, but the agent in the session's workspace doesn't have it yet. */
  isTitleUnsent: z.boolean().optional(),
  createdAt: z.string(),
  updatedAt: z.string(),
  lastUserPromptAt: z.string().optional(),
  scope: sessionScopeSchema,
  /** Empty if there is none. */
  projectId: z.string(),
  repo: z.string(),
  /** Name of the project, in records of the first storage format. */
  project: z.string().optional(),
  environment: sessionEnvironmentSchema,
  /** The prompt that the session was created with, whether or not it has been sent. Empty if there is none. */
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
  /** The git ref or commit that the session started from, or `BEFORE_FIRST_COMMIT`; empty if it isn't known. */
  baseRef: baseRefSchema,
  isWorktree: z.boolean(),
  modelHistory: z.array(modelHistoryEntrySchema),
  cwd: z.string().optional(),
  scheduledRun: scheduledRunMarkerSchema.optional(),
  /** The session is waiting for the user. Remains set until the user has seen it. */
  needsInput: z.boolean().optional(),
  /** Epoch milliseconds. */
  needsInputSince: z.number().optional(),
  queuedMessages: z.array(queuedMessageSchema).optional(),
  /** Steer messages of the running turn that the agent hasn't processed yet. */
  waitingSteers: z.array(z.string()).optional(),
  /**
   * When model and mode were last chosen or sent with a prompt, in epoch milliseconds. The agent's log may have an older
   * or newer choice.
   */
  chosenAt: z.object({ model: z.number().optional(), permissionMode: z.number().optional() }).optional(),
  /**
   * For each prompt that was returned to the composer: when it was sent and when it was taken back, in epoch
   * milliseconds. The agent's log may still contain these prompts.
   */
  takenBack: z.array(takenBackSchema).optional(),
  /** Why the last turn failed. Stored here because an agent that crashes doesn't write it to its log. */
  turnError: storedTurnErrorSchema.optional(),
  usage: sessionUsageSchema.optional(),
});

/** A session, stored in a file of its own. */
export type Session = z.infer<typeof sessionSchema> & { messages: ChatMessage[] };

const text = z.string().min(1);

/** The page's input for creating a session in a project. */
export const createSessionSchema = sessionSchema
  .pick({ scope: true, firstPrompt: true, model: true, repo: true, environment: true, baseRef: true })
  .partial()
  .extend({
    projectId: text,
    title: text,
    isWorktree: z.boolean(),
    /** The unsent prompt that the page will send to the session. */
    promptId: text.optional(),
    /** An unknown value is replaced by the default. */
    permissionMode: permissionModeSchema.optional().catch(undefined),
  });

/** The page's input for creating a session with or without a project. The title is derived from the first prompt. */
export const newSessionSchema = createSessionSchema
  .pick({ scope: true, environment: true, baseRef: true, isWorktree: true, promptId: true })
  .extend({ projectId: z.string().optional() });

const idIfGiven = z
  .string()
  .nullish()
  .transform((id) => id ?? undefined);

/** Changes that the page can make to a session. Null leaves an id unchanged. */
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

/** Fields that lists don't need. */
export const UNLISTED_FIELDS = {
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
  chosenAt: true,
  isTitleUnsent: true,
  takenBack: true,
  turnError: true,
  messages: true,
} as const;
/** A session as it appears in lists. */
export type SessionMeta = Omit<Session, keyof typeof UNLISTED_FIELDS>;

/** The session's current model, which is the last entry of its history. */
export const getSessionModel = (session: { modelHistory?: readonly ModelHistoryEntry[] }): string | undefined =>
  session.modelHistory?.at(-1)?.modelId;

/** The settings and state of a session that the page receives together with the conversation. */
export interface LoadMessagesContext {
  permissionMode: PermissionMode;
  modelId?: string;
  modelHistory: ModelHistoryEntry[];
  cwd?: string;
  usage?: SessionUsage;
  /** Why the last turn failed. Missing once the user has sent another prompt. */
  turnError?: TurnError;
  queuedMessages?: QueuedMessage[];
  todos?: TodoItem[];
}

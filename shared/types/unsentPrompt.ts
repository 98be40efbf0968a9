// What the user has typed but no agent has received yet. The main process owns these prompts and stores them.
import { z } from 'zod';
import { usableItems } from '@/shared/utils/tolerant';
import { permissionModeSchema, type SessionScope, storedAttachmentSchema } from './session';

const launchChoicesSchema = z
  .object({
    model: z.string(),
    permissionMode: permissionModeSchema,
    isWorktree: z.boolean(),
    /** The git ref that the session starts from. */
    branch: z.string(),
    /** "remote" applies only while a remote workspace is selected in the settings. */
    environment: z.enum(['local', 'remote']),
  })
  .partial();

/** The user's choices for a new session that replace the defaults. */
export type LaunchChoices = z.output<typeof launchChoicesSchema>;

export const unsentPromptSchema = z.object({
  /** Stays the same from the first keystroke on, also in the session's queue and as the id of its message. */
  id: z.string().min(1),
  /** The composer that the prompt is in or comes from: a session's id, or that of the draft for a new session. */
  composer: z.string().min(1),
  /** The prompt has left its composer. If it arrives nowhere, it returns there. */
  isSubmitted: z.literal(true).optional(),
  /** The session that is being created for a submitted prompt. */
  sessionId: z.string().optional(),
  text: z.string(),
  attachments: usableItems(storedAttachmentSchema),
  choices: launchChoicesSchema.optional().catch(undefined),
});

export type UnsentPrompt = z.output<typeof unsentPromptSchema>;

/** The id of the draft for a new session. Each mode has one draft per project; all chats share one. */
export const newSessionDraftId = (scope: SessionScope, projectId: string = scope): string =>
  `new:${scope}:${projectId}`;

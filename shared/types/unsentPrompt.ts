// What the user has typed but no session contains yet. The main process owns these prompts and stores them.
import { z } from 'zod';
import { usableItems } from '@/shared/utils/tolerant';
import { fileAttachmentSchema } from './attachment';
import { permissionModeSchema, type SessionScope } from './session';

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
  /** Stays the same from the first keystroke until a session contains the prompt, and in that session's record. */
  id: z.string().min(1),
  /** The composer that the prompt is in or comes from: a session's id, or that of the draft for a new session. */
  composer: z.string().min(1),
  /**
   * Set once the prompt has left its composer: it is being sent, or it is on its way into the queue, into the running
   * turn or into a session that is still being created. It is forgotten as soon as it has arrived there.
   */
  state: z.enum(['sending', 'submitted']).optional(),
  text: z.string(),
  attachments: usableItems(fileAttachmentSchema),
  choices: launchChoicesSchema.optional().catch(undefined),
});

export type UnsentPrompt = z.output<typeof unsentPromptSchema>;

/** The id of the draft for a new session. Each mode has one draft per project; all chats share one. */
export const newSessionDraftId = (scope: SessionScope, projectId: string = scope): string =>
  `new:${scope}:${projectId}`;

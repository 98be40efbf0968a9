// The input and the outcome of sending a message.
import type { FileAttachment } from './attachment';
import type { PermissionMode, SessionScope } from './session';

export interface MessageInput {
  /** The id that the prompt had in its composer. The session's record contains it too. */
  id?: string;
  text: string;
  attachments?: FileAttachment[];
  /** The page hasn't shown the user's message yet, so an event must announce it. */
  echoUserMessage?: boolean;
}

export interface SessionConfig {
  permissionMode: PermissionMode;
  /** Empty for the agent's own default. */
  modelId: string;
}

export interface SendContext extends SessionConfig {
  /** The settings are those from when the prompt was queued. They apply only to this prompt. */
  isQueued?: boolean;
  /** The page always sends an empty string; the main process fills in the actual directory. */
  cwd: string;
  scope: SessionScope;
  projectId?: string;
}

export type SendOutcome = 'delivered' | 'refused' | 'unsendable' | 'aborted';

// What the composer of a new session hands to its view.
import type { FileAttachment } from '@/shared/types/attachment';
import type { PermissionMode, SessionEnvironment } from '@/shared/types/session';

export interface NewSessionInput {
  /** The first prompt, trimmed and never empty. */
  description: string;
  permissionMode: PermissionMode;
  model: string;
  attachments: readonly FileAttachment[];
  environment: SessionEnvironment;
  /** A project's, or `HOME_PROJECT_ID`; chats have none. */
  projectId?: string;
  /** The session gets a worktree of its own. */
  isWorktree: boolean;
  /** The branch that it starts from; absent for none. */
  baseRef?: string;
}

// What the composer of a new session passes to its view.
import type { CreateSessionInput } from '@/bridge/operations';
import type { FileAttachment } from '@/shared/types/attachment';

/** The session to create. The view adds the mode and the title. */
export type NewSessionInput = Required<
  Pick<CreateSessionInput, 'promptId' | 'firstPrompt' | 'permissionMode' | 'model' | 'environment'>
> &
  Pick<CreateSessionInput, 'isWorktree' | 'baseRef'> & {
    /** A project's id, or `HOME_PROJECT_ID`. Chats have none. */
    projectId?: string;
    attachments: readonly FileAttachment[];
  };

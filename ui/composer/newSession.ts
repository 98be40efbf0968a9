// What the composer of a new session hands to its view.
import type { CreateSessionInput } from '@/bridge/operations';
import type { FileAttachment } from '@/shared/types/attachment';

/** The session as it is to be made. The view knows its mode, and makes its title. */
export type NewSessionInput = Required<
  Pick<CreateSessionInput, 'firstPrompt' | 'permissionMode' | 'model' | 'environment'>
> &
  Pick<CreateSessionInput, 'isWorktree' | 'baseRef'> & {
    /** A project's, or `HOME_PROJECT_ID`; chats have none. */
    projectId?: string;
    attachments: readonly FileAttachment[];
  };

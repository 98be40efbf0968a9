// Stores a file for a session's draft. The main process reads files that are on disk; the page sends the content of those
// that exist only in its memory.
import { isRemoteSession } from '@/shared/types/session';
import { isSupportedImagePath } from '@/shared/utils/attachments';
import { type AttachFile, stageAttachment } from '@/ui/composer/attachFiles';
import { errorMessage } from '@/ui/foundation/errorMessage';
import { ipc } from '@/ui/foundation/ipc';
import { findSessionByAnyId } from '@/ui/foundation/stores/sessionDataStore';

export const makeAttachHandler =
  (sessionId: string): AttachFile =>
  async (file, suggestedName) => {
    const path = await ipc.getPathForFile(file);
    if (!path) return stageAttachment(file, suggestedName, isRemoteSession(findSessionByAnyId(sessionId)));
    const read = isSupportedImagePath(path) ? ipc.readImageForAttachment : ipc.readFileForAttachment;
    try {
      return await read(sessionId, path);
    } catch (error) {
      throw new Error(`Could not attach ${file.name}: ${errorMessage(error)}`, { cause: error });
    }
  };

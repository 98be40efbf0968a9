// Attaches a file to a session's draft. The main process reads files that are on disk; the page sends the content of
// those that exist only in its memory.
import { isRemoteSession } from '@/shared/types/session';
import { isSupportedImagePath } from '@/shared/utils/attachments';
import { addStaged, checkAttachmentSize, stageAttachment } from '@/ui/composer/stageAttachments';
import { errorMessage } from '@/ui/foundation/errorMessage';
import { ipc } from '@/ui/foundation/ipc';
import type { ModeSessionStore } from '@/ui/foundation/session/sessionStore';
import { findSessionByAnyId } from '@/ui/foundation/stores/sessionDataStore';

export const makeAttachHandler =
  (store: ModeSessionStore, sessionId: string) =>
  async (file: File, suggestedName: string): Promise<string> => {
    const path = await ipc.getPathForFile(file);
    if (path) {
      await attachFromDisk(sessionId, path, file);
      return path;
    }
    const attachment = await stageAttachment(file, suggestedName, isRemoteSession(findSessionByAnyId(sessionId)));
    return addStaged(store, sessionId, attachment);
  };

/** The main process reads the file and sends the attachment as an event. Resolves after that event has arrived. */
async function attachFromDisk(sessionId: string, path: string, file: File): Promise<void> {
  const isImage = isSupportedImagePath(path);
  if (isImage) checkAttachmentSize(file, 'Image');
  try {
    await (isImage ? ipc.readImageForAttachment(sessionId, path) : ipc.readFileForAttachment(sessionId, path));
  } catch (error) {
    throw new Error(`Could not attach ${file.name}: ${errorMessage(error)}`, { cause: error });
  }
}

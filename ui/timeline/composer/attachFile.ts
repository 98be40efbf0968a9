// Makes a file an attachment of a session's draft. The main process reads what lies on the disk; the page hands over
// what exists only in its memory.
import { isSupportedImagePath } from '@/shared/utils/attachments';
import { stageAttachment } from '@/ui/composer/stageAttachments';
import type { AttachFile } from '@/ui/composer/useAttachFiles';
import { ipc } from '@/ui/foundation/ipc';
import type { SessionStore } from '@/ui/foundation/session/sessionStore';

export const makeAttachHandler = (store: SessionStore, sessionId: string): AttachFile =>
  async (file, suggestedName) => {
    const path = await ipc.getPathForFile(file);
    if (path) {
      // Answered once the attachment has arrived, as an event.
      if (isSupportedImagePath(path)) await ipc.readImageForAttachment(sessionId, path);
      else await ipc.readFileForAttachment(sessionId, path);
      return path;
    }
    const attachment = await stageAttachment(file, suggestedName);
    store.getState().addAttachment(sessionId, attachment);
    return attachment.path;
  };

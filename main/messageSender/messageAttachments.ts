// Prepares a message's attachments for sending: loads the stored bytes of images and checks that attached files still
// exist.
import type { AttachmentBlobStore } from '@/main/core/attachmentBlobStore';
import { requireResponsive } from '@/main/core/responsiveFolder';
import type { FileAttachment } from '@/shared/types/attachment';
import type { MessageInput } from '@/shared/types/message';
import { isFileReference } from '@/shared/utils/attachments';
import type { BlobReader, FileFinder } from './collaborators';

/** Fails if an attached file is gone. Returns a copy, because the session stores the message without the bytes. */
export async function hydrateMessageAttachments(
  message: MessageInput,
  readBlob: BlobReader,
  findFile: FileFinder,
): Promise<MessageInput> {
  if (!message.attachments?.length) return message;
  const hydrate = async (attachment: FileAttachment): Promise<FileAttachment> => {
    const { blobId, data, path, mimeType } = attachment;
    if (isFileReference(attachment)) {
      const found = await findFile(attachment);
      if (found === undefined) throw new Error(`Attachment not found: ${path}`);
      // The copy of an excerpt contains only its lines, so the line numbers of the original don't apply to it.
      return found === path ? attachment : { ...attachment, path: found, startLine: undefined, endLine: undefined };
    }
    if (!blobId || data) return attachment;
    const blob = await readBlob(blobId);
    if (!blob) throw new Error(`Attachment not found: ${path}`);
    // If the blob's metadata file is lost, the blob has no image type. Use the attachment's type then.
    return {
      ...attachment,
      data: blob.base64,
      mimeType: blob.mimeType.startsWith('image/') ? blob.mimeType : mimeType,
    };
  };
  return { ...message, attachments: await Promise.all(message.attachments.map(hydrate)) };
}

/** A file from outside the project was copied when it was attached. If it's gone by now, the agent reads the copy. */
export const makeFileFinder =
  (
    blobStore: Pick<AttachmentBlobStore, 'blobPath' | 'has'>,
    fs: { exists(path: string): Promise<boolean> },
  ): FileFinder =>
  async ({ blobId, path }) => {
    if (blobId && !(await blobStore.has(blobId))) return undefined;
    const isThere = await requireResponsive(path).then(
      () => fs.exists(path),
      () => false,
    );
    return isThere ? path : blobId && blobStore.blobPath(blobId);
  };

// Prepares a message's attachments for sending: loads the stored bytes of images and checks that attached files still
// exist.
import type { AttachmentBlobStore } from '@/main/core/attachmentBlobStore';
import type { FileAttachment } from '@/shared/types/attachment';
import type { MessageInput } from '@/shared/types/message';
import { isFileReference } from '@/shared/utils/attachments';
import type { BackingCheck, BlobReader } from './collaborators';

/** Fails if an attached file is gone. Returns a copy, because the session stores the message without the bytes. */
export async function hydrateMessageAttachments(
  message: MessageInput,
  readBlob: BlobReader,
  hasBacking: BackingCheck,
): Promise<MessageInput> {
  if (!message.attachments?.length) return message;
  const hydrate = async (attachment: FileAttachment): Promise<FileAttachment> => {
    const { blobId, data, path, mimeType } = attachment;
    if (isFileReference(attachment)) {
      if (!(await hasBacking(attachment))) throw new Error(`Attachment not found: ${path}`);
      return attachment;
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

export const makeFileReferenceBackingChecker =
  (blobStore: Pick<AttachmentBlobStore, 'has'>, fs: { exists(path: string): Promise<boolean> }): BackingCheck =>
  ({ blobId, path }) =>
    blobId ? blobStore.has(blobId) : fs.exists(path);

// Hands bytes that the page holds, such as a pasted image, to the main process, which keeps them.
import { DEFAULT_PASTED_FILE_NAME, type FileAttachment, MAX_ATTACHMENT_BYTES } from '@/shared/types/attachment';
import { getImageMimeType, isSupportedImagePath } from '@/shared/utils/attachments';
import { ipc } from '@/ui/foundation/ipc';

const MEGABYTE = 1024 * 1024;

async function bytesOf(file: File, what: string): Promise<Uint8Array> {
  if (file.size > MAX_ATTACHMENT_BYTES) {
    throw new Error(`${what} is too large (${Math.round(file.size / MEGABYTE)} MB) — the attachment limit is 25 MB.`);
  }
  return new Uint8Array(await file.arrayBuffer());
}

export async function stagePastedImage(file: File, path: string): Promise<FileAttachment> {
  const bytes = await bytesOf(file, 'Image');
  const { blobId, mimeType } = await ipc.stageImageAttachment(bytes, path, getImageMimeType(file.name) ?? 'image/png');
  return { path, mimeType, blobId };
}

export async function stagePastedFile(file: File, path: string): Promise<FileAttachment> {
  if (file.size === 0) throw new Error('File is empty.');
  return ipc.stageFileAttachment(await bytesOf(file, 'File'), path);
}

/** The name alone says whether it is an image. */
export const stageAttachment = (file: File, path = file.name || DEFAULT_PASTED_FILE_NAME): Promise<FileAttachment> =>
  isSupportedImagePath(file.name) ? stagePastedImage(file, path) : stagePastedFile(file, path);

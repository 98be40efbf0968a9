// Passes data that only the page has, such as a pasted image, to the main process, which stores it.
import { type FileAttachment, MAX_ATTACHMENT_BYTES } from '@/shared/types/attachment';
import {
  getImageMimeType,
  isFileReference,
  isSupportedImagePath,
  makeUniqueAttachmentPath,
  REMOTE_FILE_REFUSAL,
} from '@/shared/utils/attachments';
import { isAbsolutePath } from '@/shared/utils/filePaths';
import { ipc } from '@/ui/foundation/ipc';
import type { ModeSessionStore } from '@/ui/foundation/session/sessionStore';

const MEGABYTE = 1024 * 1024;

export function checkAttachmentSize({ size }: File, what: 'Image' | 'File'): void {
  if (size === 0) throw new Error('File is empty.');
  if (size <= MAX_ATTACHMENT_BYTES) return;
  throw new Error(`${what} is too large (${Math.round(size / MEGABYTE)} MB) — the attachment limit is 25 MB.`);
}

const bytesOf = async (file: File): Promise<Uint8Array> => new Uint8Array(await file.arrayBuffer());

export async function stagePastedImage(file: File, path: string): Promise<FileAttachment> {
  checkAttachmentSize(file, 'Image');
  const typeByName = getImageMimeType(file.name) ?? 'image/png';
  const { blobId, mimeType } = await ipc.stageImageAttachment(await bytesOf(file), path, typeByName);
  return { path, mimeType, blobId };
}

export async function stagePastedFile(file: File, path: string): Promise<FileAttachment> {
  checkAttachmentSize(file, 'File');
  return ipc.stageFileAttachment(await bytesOf(file), path);
}

export class RemoteFileError extends Error {
  constructor(name: string) {
    super(`Could not attach ${name}: ${REMOTE_FILE_REFUSAL}`);
  }
}

/**
 * Only the name decides whether a file is an image. Rejects files that the agent would have to read itself if `isRemote`
 * is set, because it then works on another machine.
 */
export async function stageAttachment(file: File, path: string, isRemote: boolean): Promise<FileAttachment> {
  const stage = isSupportedImagePath(file.name) ? stagePastedImage : stagePastedFile;
  const attachment = await stage(file, path);
  if (isRemote && isFileReference(attachment)) throw new RemoteFileError(path);
  return attachment;
}

/**
 * Adds a staged attachment to a draft, and returns its path. The composer chose its name, but no longer knows the draft's
 * other attachments if the user has left it. All pasted images have the same name.
 */
export function addStaged(store: ModeSessionStore, draftId: string, staged: FileAttachment): string {
  const { sessions, addAttachment } = store.getState();
  const path = isAbsolutePath(staged.path)
    ? staged.path
    : makeUniqueAttachmentPath(staged.path, sessions[draftId]?.attachments ?? []);
  addAttachment(draftId, { ...staged, path });
  return path;
}

// Attaches files that were chosen, dropped or pasted: each is in the draft immediately, and is then stored by the main
// process.
import { type FileAttachment, MAX_ATTACHMENT_BYTES } from '@/shared/types/attachment';
import {
  getImageMimeType,
  isFileReference,
  isSupportedImagePath,
  REMOTE_FILE_REFUSAL,
} from '@/shared/utils/attachments';
import { ipc } from '@/ui/foundation/ipc';
import { arrivingAttachment } from '@/ui/foundation/session/draftAttachments';
import type { ModeSessionStore } from '@/ui/foundation/session/sessionStore';
import type { Arrival } from '@/ui/foundation/session/types';

const MEGABYTE = 1024 * 1024;

function sizeProblem({ name, size }: File): string | undefined {
  if (size === 0) return 'File is empty.';
  const isImage = isSupportedImagePath(name);
  // On X11, a picture over about 1 MB that is dragged from another browser arrives as 4 bytes, which contain its length.
  if (isImage && size === 4) return 'The image arrived without its data. Copy and paste it instead.';
  if (size <= MAX_ATTACHMENT_BYTES) return undefined;
  const what = isImage ? 'Image' : 'File';
  return `${what} is too large (${Math.round(size / MEGABYTE)} MB) — the attachment limit is 25 MB.`;
}

/**
 * Stores one file. Data that isn't on disk gets the suggested name as its path. Until the file is stored, `id` identifies
 * it in the draft.
 */
export type AttachFile = (file: File, suggestedName: string, id: string) => Promise<Arrival>;

/**
 * Adds the files to the draft, and then passes one after the other to `onAttachFile`. Rejects at the first file that can't
 * be attached. The files before it stay attached.
 */
export async function attachFiles(
  store: ModeSessionStore,
  draftId: string,
  files: readonly File[],
  onAttachFile: AttachFile,
): Promise<void> {
  const { addAttachment, settleAttachment } = store.getState();
  // The text never refers to an image that is certain to be refused.
  const refused = files.findIndex((file) => isSupportedImagePath(file.name) && sizeProblem(file));
  const accepted = refused < 0 ? files : files.slice(0, refused);
  const arriving = accepted.map(arrivingAttachment);
  for (const attachment of arriving) addAttachment(draftId, attachment);
  try {
    for (const [index, { path: id, name }] of arriving.entries())
      settleAttachment(id, await onAttachFile(accepted[index]!, name, id));
  } catch (error) {
    for (const { path: id } of arriving) settleAttachment(id, 'failed');
    throw error;
  }
  if (refused >= 0) throw new Error(sizeProblem(files[refused]!));
}

async function stagePastedImage(file: File, path: string): Promise<FileAttachment> {
  const bytes = new Uint8Array(await file.arrayBuffer());
  return { path, ...(await ipc.stageImageAttachment(bytes, path, getImageMimeType(path))) };
}

const stagePastedFile = async (file: File, path: string): Promise<FileAttachment> =>
  ipc.stageFileAttachment(new Uint8Array(await file.arrayBuffer()), path);

export class RemoteFileError extends Error {
  constructor(name: string) {
    super(`Could not attach ${name}: ${REMOTE_FILE_REFUSAL}`);
  }
}

/**
 * Passes a file's content to the main process. Only the name decides whether the file is an image. Rejects files that the
 * agent would have to read itself if `isRemote` is set, because it then works on another machine.
 */
export async function stageAttachment(file: File, path: string, isRemote: boolean): Promise<FileAttachment> {
  const problem = sizeProblem(file);
  if (problem) throw new Error(problem);
  const stage = isSupportedImagePath(path) ? stagePastedImage : stagePastedFile;
  const attachment = await stage(file, path);
  if (isRemote && isFileReference(attachment)) throw new RemoteFileError(path);
  return attachment;
}

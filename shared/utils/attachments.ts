// Names, image types and URLs of attachments, for the composer, the timeline and the main process.
import { ATTACHMENT_SCHEME } from '@/shared/constants/schemes';
import type { FileAttachment } from '@/shared/types/attachment';

/** Image types by lower-case extension. */
export const SUPPORTED_IMAGE_TYPES: Readonly<Record<string, string>> = {
  '.png': 'image/png',
  '.jpg': 'image/jpeg',
  '.jpeg': 'image/jpeg',
  '.bmp': 'image/bmp',
  '.gif': 'image/gif',
  '.webp': 'image/webp',
};

const lastSeparator = (path: string) => Math.max(path.lastIndexOf('/'), path.lastIndexOf('\\'));

export const basenamePath = (path: string): string => path.slice(lastSeparator(path) + 1);

/** Index at which the extension starts, or the path's length if it has none. */
function extensionStart(path: string): number {
  const dot = path.lastIndexOf('.');
  return dot > lastSeparator(path) ? dot : path.length;
}

export const getLowercaseExtension = (path: string): string => path.slice(extensionStart(path)).toLowerCase();

export const getImageMimeType = (path: string): string | undefined =>
  SUPPORTED_IMAGE_TYPES[getLowercaseExtension(path)];

export const isSupportedImagePath = (path: string): boolean => getImageMimeType(path) !== undefined;

/** The lines of an excerpt as a suffix of its path, such as ":3-5". Empty for a whole file. */
function linesSuffix({ startLine, endLine }: FileAttachment): string {
  if (startLine === undefined && endLine === undefined) return '';
  return startLine === endLine ? `:${startLine}` : `:${startLine ?? ''}-${endLine ?? ''}`;
}

/**
 * Identifies an attachment within its prompt, which can contain several excerpts of the same file. If the file has
 * changed, even the same lines are another excerpt.
 */
export function attachmentKey(attachment: FileAttachment): string {
  const lines = linesSuffix(attachment);
  return attachment.path + lines + (lines && `\n${attachment.content ?? attachment.blobId ?? ''}`);
}

/** Returns the candidate, or the first of "name (1).ext", "name (2).ext", … that no existing attachment uses. */
export function makeUniqueAttachmentPath(candidate: string, present: readonly FileAttachment[]): string {
  const taken = new Set(present.map(({ path }) => path));
  if (!taken.has(candidate)) return candidate;
  const split = extensionStart(candidate);
  for (let n = 1; ; n++) {
    const path = `${candidate.slice(0, split)} (${n})${candidate.slice(split)}`;
    if (!taken.has(path)) return path;
  }
}

/** In place of a blob's id: the main process is still storing the file. */
export const ARRIVING = 'arriving';
/** In place of a blob's id: the file can't be attached, so the composer is about to remove it. */
export const WITHDRAWN = 'withdrawn';

/** Only the page's drafts contain attachments that aren't stored. */
export const isStored = ({ blobId }: FileAttachment): boolean => blobId !== ARRIVING && blobId !== WITHDRAWN;

/** An image in any other format, such as a phone's HEIC photo, is a file that the agent opens itself. */
export const isImageAttachment = ({ mimeType = '', data, blobId }: FileAttachment): boolean =>
  Object.values(SUPPORTED_IMAGE_TYPES).includes(mimeType) && Boolean(data || blobId);

/** Whether the attachment only refers to a file that the agent reads itself. Never true for images. */
export const isFileReference = (attachment: FileAttachment): boolean =>
  attachment.content === undefined && !isImageAttachment(attachment);

/** Why a remote session can't have a file reference. */
export const REMOTE_FILE_REFUSAL =
  'The agent runs on another machine, so it can only receive images and short text files.';

/** URL for displaying the attachment's image. */
export function attachmentImageSrc(attachment: FileAttachment): string | undefined {
  const { mimeType, data, blobId } = attachment;
  if (data) return `data:${mimeType ?? 'image/png'};base64,${data}`;
  return blobId && isStored(attachment) ? `${ATTACHMENT_SCHEME}://${blobId}` : undefined;
}

export const renderableImages = (attachments: readonly FileAttachment[]): FileAttachment[] =>
  attachments.filter((attachment) => isImageAttachment(attachment) && attachmentImageSrc(attachment) !== undefined);

export function partitionAttachments(attachments: readonly FileAttachment[]) {
  return {
    imageAttachments: attachments.filter(isImageAttachment),
    textAttachments: attachments.filter((attachment) => !isImageAttachment(attachment)),
  };
}

export const attachmentPathSegments = (path: string): string[] => path.split(/[\\/]+/).filter(Boolean);

export const displayNameAtDepth = (path: string, depth: number): string =>
  attachmentPathSegments(path).slice(-depth).join('/');

/** A short name that distinguishes the attachment from the others shown with it. */
export function attachmentDisplayName(
  attachment: FileAttachment,
  shown: readonly FileAttachment[] = [attachment],
): string {
  const name = fileDisplayName(attachment, shown);
  const key = attachmentKey(attachment);
  const ofFile = shown.filter(({ path }) => path === attachment.path);
  if (ofFile.every((other) => attachmentKey(other) === key)) return name;
  const lines = linesSuffix(attachment);
  const ofLines = ofFile.filter((other) => linesSuffix(other) === lines);
  return name + lines + (ofLines.length > 1 ? ` (${ofLines.indexOf(attachment) + 1})` : '');
}

function fileDisplayName({ path, name, blobId }: FileAttachment, shown: readonly FileAttachment[]): string {
  const fileName = basenamePath(path) || name || path;
  const ownName = name ?? fileName;
  const duplicates = shown.filter(
    (other) => other.path !== path && (other.name ?? basenamePath(other.path)) === ownName,
  );
  if (duplicates.length === 0 || (blobId && name)) return ownName;
  const segments = attachmentPathSegments(path);
  for (let depth = 2; depth <= segments.length; depth++) {
    const candidate = displayNameAtDepth(path, depth);
    if (duplicates.every((other) => displayNameAtDepth(other.path, depth) !== candidate)) return candidate;
  }
  return name ?? segments.join('/');
}

// Puts a prompt that was not sent back into its composer, where the user may have typed something else since.
import type { FileAttachment } from '../types/attachment';
import { attachmentKey, makeUniqueAttachmentPath } from './attachments';
import { isAbsolutePath } from './filePaths';
import { followImages, sameSteerText } from './imageReferences';

interface Draft {
  text: string;
  attachments: readonly FileAttachment[];
}

/**
 * Puts the restored draft before the current one. Both number their images from 1, so the tags are renumbered and still
 * refer to the same images.
 */
export function restoreDraft(current: Draft, restored: Draft): Draft {
  const placed = restoreAttachments(current.attachments, restored.attachments);
  const missing = placed.filter((attachment) => !current.attachments.includes(attachment));
  const attachments = missing.length > 0 ? [...missing, ...current.attachments] : current.attachments;
  const currentText = followImages(current.text, current.attachments, attachments);
  return { text: restoreText(currentText, followImages(restored.text, placed, attachments)), attachments };
}

function restoreText(draft: string, text: string): string {
  if (text === '') return draft;
  if (draft.trim() === '') return text;
  const lines = draft.split('\n');
  const restored = text.split('\n');
  const startsAt = (start: number) =>
    restored.every((line, offset) => sameSteerText(line, lines[start + offset] ?? '\n'));
  return lines.some((_, start) => startsAt(start)) ? draft : `${text}\n${draft}`;
}

/**
 * Finds or creates an attachment for each restored one. If a file on disk is already attached, that newer version is
 * kept. Pasted content with the same name is something else, so it gets a new name.
 */
function restoreAttachments(
  current: readonly FileAttachment[],
  restored: readonly FileAttachment[],
): readonly FileAttachment[] {
  const placed: FileAttachment[] = [];
  for (const attachment of restored) {
    const isOnDisk = isAbsolutePath(attachment.path);
    const isSameFile = (other: FileAttachment) =>
      isSameAttachment(attachment, other) || (isOnDisk && attachmentKey(other) === attachmentKey(attachment));
    const path = isOnDisk ? attachment.path : makeUniqueAttachmentPath(attachment.path, [...current, ...placed]);
    placed.push(current.find(isSameFile) ?? { ...attachment, path });
  }
  return placed;
}

function isSameAttachment(a: FileAttachment, b: FileAttachment): boolean {
  const fields = new Set([...Object.keys(a), ...Object.keys(b)]) as Set<keyof FileAttachment>;
  return [...fields].every((field) => a[field] === b[field]);
}

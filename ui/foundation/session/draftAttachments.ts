// The attachments of a draft. A file becomes one of them as soon as the user attaches it, so it moves with the draft while
// the main process is still storing it.
import { DEFAULT_PASTED_FILE_NAME, type FileAttachment } from '@/shared/types/attachment';
import {
  ARRIVING,
  attachmentKey,
  getImageMimeType,
  makeUniqueAttachmentPath,
  WITHDRAWN,
} from '@/shared/utils/attachments';
import { isAbsolutePath } from '@/shared/utils/filePaths';
import type { Arrival, SessionViewState } from './types';

/** Until the file is stored, its path is an id, which stays the same wherever the draft moves. */
export const arrivingAttachment = ({ name }: Pick<File, 'name'>): FileAttachment & { name: string } => ({
  path: crypto.randomUUID(),
  name: name || DEFAULT_PASTED_FILE_NAME,
  mimeType: getImageMimeType(name),
  blobId: ARRIVING,
});

/** The keys of stored files by the ids that they had before. The editor's undo history still refers to those. */
const storedKeys = new Map<string, string>();

export const currentPath = (path: string): string => storedKeys.get(path) ?? path;

/** An attachment that isn't needed is only marked here: the composer removes it, because the text may refer to it. */
export function withArrival(session: SessionViewState, id: string, arrival: Arrival): SessionViewState {
  const { attachments } = session;
  const index = attachments.findIndex(({ path }) => path === id);
  const others = attachments.toSpliced(index, 1);
  if (arrival === 'mentioned') return { ...session, attachments: others };
  const withdrawn = { ...attachments[index]!, blobId: WITHDRAWN };
  const withoutFile = { ...session, attachments: attachments.with(index, withdrawn) };
  if (arrival === 'failed') return withoutFile;
  const path = isAbsolutePath(arrival.path) ? arrival.path : makeUniqueAttachmentPath(arrival.path, others);
  const stored = { ...arrival, path };
  const key = attachmentKey(stored);
  if (others.some((other) => attachmentKey(other) === key)) return withAttachment(withoutFile, stored);
  storedKeys.set(id, key);
  return { ...session, attachments: attachments.with(index, stored) };
}

/** A file, or an excerpt with the same lines, that is read again keeps its place. */
export function withAttachment(session: SessionViewState, attachment: FileAttachment): SessionViewState {
  const key = attachmentKey(attachment);
  const index = session.attachments.findIndex((other) => attachmentKey(other) === key);
  const attachments = index < 0 ? [...session.attachments, attachment] : session.attachments.with(index, attachment);
  return { ...session, attachments };
}

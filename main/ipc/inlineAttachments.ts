// Attached text that is too long to travel inside a message goes into the blob store, and the message refers to it.
import path from 'node:path';
import type { AttachmentBlobStore } from '@/main/core/attachmentBlobStore';
import { type FileAttachment, MAX_ATTACHMENT_CONTENT_CHARS } from '@/shared/types/attachment';
import { basenamePath } from '@/shared/utils/attachments';

export interface AttachmentServices {
  attachmentBlobStore: Pick<AttachmentBlobStore, 'put' | 'blobPath'>;
  host: { fs: { exists(path: string): Promise<boolean> } };
}

type PlainRecord = Record<string, unknown>;

const isPlainRecord = (value: unknown): value is PlainRecord =>
  typeof value === 'object' && value !== null && [Object.prototype, null].includes(Object.getPrototypeOf(value));

/** The payload with every attachment in it that its schema would refuse turned into a reference. Runs before the check. */
export async function recoverOversizedInlineAttachments(services: AttachmentServices, payload: unknown): Promise<unknown> {
  if (Array.isArray(payload)) return Promise.all(payload.map((item) => recoverOversizedInlineAttachments(services, item)));
  if (!isPlainRecord(payload)) return payload;
  const entries = Object.entries(payload).map(async ([key, value]) => [key, await recoverOversizedInlineAttachments(services, value)]);
  const record = Object.fromEntries(await Promise.all(entries)) as PlainRecord;
  const { path: file, content } = record;
  const oversized = typeof content === 'string' && content.length >= MAX_ATTACHMENT_CONTENT_CHARS && typeof file === 'string';
  return oversized ? inlineContentToBlobReference(services, { ...record, path: file, content }) : record;
}

async function inlineContentToBlobReference(
  { attachmentBlobStore, host }: AttachmentServices,
  { content, ...attachment }: PlainRecord & { path: string; content: string },
): Promise<FileAttachment> {
  const mimeType = typeof attachment.mimeType === 'string' ? attachment.mimeType : 'text/plain';
  const name = (typeof attachment.name === 'string' && attachment.name) || basenamePath(attachment.path) || 'attachment.txt';
  const bytes = Buffer.from(content, 'utf8');
  const blobId = await attachmentBlobStore.put(bytes, { mimeType, name });
  const reference = { ...attachment, mimeType, name, blobId, size: bytes.length };
  const isThere = path.isAbsolute(attachment.path) && (await host.fs.exists(attachment.path).catch(() => false));
  if (isThere) return reference;
  // The stored copy holds just the excerpt, so the lines of the original mean nothing in it.
  return { ...reference, path: attachmentBlobStore.blobPath(blobId), startLine: undefined, endLine: undefined };
}

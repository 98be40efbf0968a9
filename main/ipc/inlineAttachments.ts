// Moves attached text that is too long for a message into the blob store, and replaces it with a reference.
import path from 'node:path';
import type { z } from 'zod';
import { addAllocBytes } from '@/main/core/diagnostics/memory/counters';
import { type FileAttachment, MAX_ATTACHMENT_CONTENT_CHARS } from '@/shared/types/attachment';
import { basenamePath } from '@/shared/utils/attachments';
import { type Handler, on } from './registerHandler';
import type { IpcServices } from './services';

type PlainRecord = Record<string, unknown>;

const isPlainRecord = (value: unknown): value is PlainRecord =>
  typeof value === 'object' && value !== null && [Object.prototype, null].includes(Object.getPrototypeOf(value));

const isOversized = (record: PlainRecord): record is PlainRecord & { path: string; content: string } =>
  typeof record.path === 'string' &&
  typeof record.content === 'string' &&
  record.content.length >= MAX_ATTACHMENT_CONTENT_CHARS;

function containsOversized(value: unknown): boolean {
  if (Array.isArray(value)) return value.some(containsOversized);
  return isPlainRecord(value) && (isOversized(value) || Object.values(value).some(containsOversized));
}

/**
 * Like `on`, for operations with attachments. Oversized attachments are replaced with references first, because the
 * schema would reject them. If there are none, `handle` is called synchronously, so that no later request can overtake
 * this one. For example, a stop must not arrive before its prompt.
 */
export function onWithAttachments<Schema extends z.ZodType, Result>(
  services: IpcServices,
  schema: Schema,
  handle: (request: z.output<Schema>) => Promise<Result>,
): Handler<Promise<Result>, z.input<Schema>> {
  const { answer } = on(schema, handle);
  return {
    schema,
    answer: (operation, payload) =>
      containsOversized(payload)
        ? recoverOversizedInlineAttachments(services, payload).then((recovered) =>
            answer(operation, recovered as never),
          )
        : answer(operation, payload),
  };
}

async function recoverOversizedInlineAttachments(services: IpcServices, value: unknown): Promise<unknown> {
  const recover = (item: unknown) => recoverOversizedInlineAttachments(services, item);
  if (Array.isArray(value)) return Promise.all(value.map(recover));
  if (!isPlainRecord(value)) return value;
  if (isOversized(value)) return inlineContentToBlobReference(services, value);
  const entries = Object.entries(value).map(async ([key, item]) => [key, await recover(item)]);
  return Object.fromEntries(await Promise.all(entries));
}

async function inlineContentToBlobReference(
  { attachmentBlobStore, host }: IpcServices,
  { content, ...attachment }: PlainRecord & { path: string; content: string },
): Promise<FileAttachment> {
  const mimeType = typeof attachment.mimeType === 'string' ? attachment.mimeType : 'text/plain';
  const name =
    (typeof attachment.name === 'string' && attachment.name) || basenamePath(attachment.path) || 'attachment.txt';
  const bytes = Buffer.from(content, 'utf8');
  addAllocBytes('file_attachment', bytes.length);
  const blobId = await attachmentBlobStore.put(bytes, { mimeType, name });
  const reference = { ...attachment, mimeType, name, blobId, size: bytes.length };
  const exists = path.isAbsolute(attachment.path) && (await host.fs.exists(attachment.path).catch(() => false));
  if (exists) return reference;
  // The stored copy contains only the excerpt, so the line numbers of the original don't apply to it.
  return { ...reference, path: attachmentBlobStore.blobPath(blobId), startLine: undefined, endLine: undefined };
}

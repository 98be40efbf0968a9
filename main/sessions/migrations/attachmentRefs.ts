// Images used to be stored as text inside the session files. This migration moves them to the attachment store and
// makes the messages refer to them.
import fs from 'node:fs/promises';
import path from 'node:path';
import { z } from 'zod';
import { isSafeAttachmentMimeType, type AttachmentBlobStore } from '@/main/core/attachmentBlobStore';
import { atomicWriteJson } from '@/main/core/atomicWrite';
import { inBatches } from '@/main/core/inBatches';
import { createLogger } from '@/main/core/logging';
import type { RawSession } from '@/shared/types/storedSession';
import { getImageMimeType } from '@/shared/utils/attachments';
import { asText, isFilledText, isRecord } from '@/shared/utils/unknownValues';
import { fileExists, readJson, storedRecords, writeRecord } from './storedRecords';

const log = createLogger('sessionStoreAttachmentRefs');

const MARKER = 'attachment-refs-v1';
/**
 * How many messages, and how many images of each message, are migrated at the same time. Some systems allow no more
 * than 256 open files.
 */
const PARALLEL_ITEMS = 8;

export type BlobWriter = Pick<AttachmentBlobStore, 'put'>;

/** Returns the number of rewritten session files. A file that fails is retried at the next startup. */
export async function migrateAttachmentRefs(sessionsDir: string, blobStore: BlobWriter): Promise<number> {
  const marker = path.join(sessionsDir, `.migrated-${MARKER}`);
  if (await fileExists(marker)) return 0;
  // Remember which files failed, so that one broken file doesn't make every startup read all sessions.
  const leftOver = path.join(sessionsDir, `.failed-${MARKER}`);
  const { data: named } = z.array(z.string()).safeParse(readJson(leftOver));
  const failed: string[] = [];
  let changed = 0;
  for await (const { file, raw } of storedRecords(sessionsDir, named)) {
    if (!raw) {
      failed.push(path.basename(file));
      log.warn('attachment-refs migration could not read', file);
      continue;
    }
    try {
      const session = await migrateSessionAttachments(raw, blobStore);
      if (session === raw) continue;
      await writeRecord(file, session);
      changed++;
    } catch (error) {
      failed.push(path.basename(file));
      log.warn('attachment-refs migration failed on', file, error);
    }
  }
  if (failed.length > 0) {
    // If the disk is full, the list can't be written, and the next startup reads all sessions.
    if (failed.length !== named?.length) await atomicWriteJson(leftOver, failed).catch(() => {});
  } else {
    await atomicWriteJson(marker, { migration: MARKER, changed });
    await fs.rm(leftOver, { force: true });
  }
  return changed;
}

/** Returns the same object if it has no inline images. The functions below do the same for lists and records. */
async function migrateSessionAttachments(raw: RawSession, blobStore: BlobWriter): Promise<RawSession> {
  const messages = await migrateRecordList(raw.messages, blobStore);
  const queuedMessages = await migrateRecordList(raw.queuedMessages, blobStore);
  if (messages === raw.messages && queuedMessages === raw.queuedMessages) return raw;
  return { ...raw, queuedMessages, messages };
}

const migrateRecordList = (records: unknown, blobStore: BlobWriter): Promise<unknown> =>
  mapChanged(records, async (record) => {
    if (!isRecord(record)) return record;
    const attachments = await migrateAttachmentList(record.attachments, blobStore);
    return attachments === record.attachments ? record : { ...record, attachments };
  });

const migrateAttachmentList = (attachments: unknown, blobStore: BlobWriter): Promise<unknown> =>
  mapChanged(attachments, async (attachment) => {
    if (!isRecord(attachment) || !isFilledText(attachment.data) || attachment.blobId) return attachment;
    const { data, ...rest } = attachment;
    const bytes = Buffer.from(data as string, 'base64');
    if (bytes.length === 0) return rest;
    const name = asText(rest.path) ?? '';
    const given = asText(rest.mimeType) ?? '';
    const mimeType = isSafeAttachmentMimeType(given) ? given : (getImageMimeType(name) ?? 'image/png');
    return { ...rest, mimeType, blobId: await blobStore.put(bytes, { mimeType, name }) };
  });

async function mapChanged(items: unknown, change: (item: unknown) => Promise<unknown>): Promise<unknown> {
  if (!Array.isArray(items)) return items;
  const changed = await inBatches(PARALLEL_ITEMS, items, change);
  return changed.every((item, index) => item === items[index]) ? items : changed;
}

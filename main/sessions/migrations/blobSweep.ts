// Removes stored attachments that no session refers to any more.
import fs from 'node:fs';
import path from 'node:path';
import { setImmediate as yieldToEventLoop } from 'node:timers/promises';
import type { AttachmentBlobStore } from '@/main/core/attachmentBlobStore';
import { listDamagedFiles, listSessionFiles } from '../sessionFiles';

/** A message that is still being written isn't in a session file yet, so recent attachments are kept. */
const ORPHAN_GRACE_MS = 7 * 24 * 60 * 60 * 1000;

const BLOB_ID = /[0-9a-f]{64}/g;

export type SweptBlobStore = Pick<AttachmentBlobStore, 'listBlobIds' | 'readMeta' | 'delete' | 'writesStarted'>;

/**
 * Returns the number of blobs removed. Anything in a session file that looks like a blob id keeps that blob, and a file
 * that can't be read keeps all of them. Removal stops when `isStale` reports that the files may have changed.
 */
export async function sweepOrphanedBlobs(
  sessionsDir: string,
  blobStore: SweptBlobStore,
  isStale: () => boolean,
  /** Returns a text that contains the ids that are in use outside the session files. */
  usedElsewhere: () => string,
  now: number,
): Promise<number> {
  const orphans = await listOldBlobs(blobStore, now);
  if (orphans.size === 0) return 0;
  const names = await listSessionFiles(sessionsDir);
  // If there isn't a single session, their folder was more likely moved away than emptied.
  if (names.length === 0) return 0;
  for (const name of [...names, ...(await listDamagedFiles(sessionsDir))]) {
    // The user is already working, so let other work run between the files.
    await yieldToEventLoop();
    const text = readText(path.join(sessionsDir, name));
    if (text === undefined || isStale()) return 0;
    for (const [blobId] of text.matchAll(BLOB_ID)) orphans.delete(blobId);
    if (orphans.size === 0) return 0;
  }
  let removed = 0;
  for (const [blobId] of usedElsewhere().matchAll(BLOB_ID)) orphans.delete(blobId);
  for (const blobId of orphans) {
    if (isStale()) break;
    await blobStore.delete(blobId);
    removed++;
  }
  return removed;
}

/** Reads synchronously, which takes a tenth of the time over thousands of files. Latin-1 is enough to find the ids. */
function readText(file: string): string | undefined {
  try {
    return fs.readFileSync(file, 'latin1');
  } catch {
    return undefined;
  }
}

/** A blob is kept if its metadata has no creation time, because its age is unknown. */
async function listOldBlobs(blobStore: SweptBlobStore, now: number): Promise<Set<string>> {
  const old = new Set<string>();
  for (const blobId of await blobStore.listBlobIds()) {
    const { createdAt } = (await blobStore.readMeta(blobId)) ?? {};
    if (createdAt && now - createdAt >= ORPHAN_GRACE_MS) old.add(blobId);
  }
  return old;
}

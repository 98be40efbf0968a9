// Removes stored attachments that no session refers to any more.
import fs from 'node:fs';
import path from 'node:path';
import { setImmediate as nextTurnOfLoop } from 'node:timers/promises';
import type { AttachmentBlobStore } from '@/main/core/attachmentBlobStore';
import { listSessionFiles } from '../sessionFiles';

/** A message that is still being written has no session file to tell of its attachments. */
const ORPHAN_GRACE_MS = 7 * 24 * 60 * 60 * 1000;

export type SweptBlobStore = Pick<AttachmentBlobStore, 'listBlobIds' | 'readMeta' | 'delete' | 'writesBegun'>;

/**
 * Gives the number of blobs removed. Whatever looks like a blob's id in a session file keeps that blob, and a file that
 * cannot be read keeps them all. Nothing more is removed once `isStale` says that the files read may have changed.
 */
export async function sweepOrphanedBlobs(
  sessionsDir: string,
  blobStore: SweptBlobStore,
  isStale: () => boolean,
  now: number,
): Promise<number> {
  const orphans = await listOldBlobs(blobStore, now);
  if (orphans.size === 0) return 0;
  const names = await listSessionFiles(sessionsDir);
  // Without a single session, their folder is more likely to have been moved away than everything deleted.
  if (names.length === 0) return 0;
  for (const name of names) {
    // The user is at work: others get their turn between the files.
    await nextTurnOfLoop();
    const text = readText(path.join(sessionsDir, name));
    if (text === undefined || isStale()) return 0;
    for (const [blobId] of text.matchAll(/[0-9a-f]{64}/g)) orphans.delete(blobId);
    if (orphans.size === 0) return 0;
  }
  let removed = 0;
  for (const blobId of orphans) {
    if (isStale()) break;
    await blobStore.delete(blobId);
    removed++;
  }
  return removed;
}

/** Reads without waiting, which takes a tenth of the time over thousands of files. Ids are plain letters and digits. */
function readText(file: string): string | undefined {
  try {
    return fs.readFileSync(file, 'latin1');
  } catch {
    return undefined;
  }
}

/** Without a time in its side record a blob's age is unknown, and it stays. */
async function listOldBlobs(blobStore: SweptBlobStore, now: number): Promise<Set<string>> {
  const old = new Set<string>();
  for (const blobId of await blobStore.listBlobIds()) {
    const { createdAt } = (await blobStore.readMeta(blobId)) ?? {};
    if (createdAt && now - createdAt >= ORPHAN_GRACE_MS) old.add(blobId);
  }
  return old;
}

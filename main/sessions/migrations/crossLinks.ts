// A card of the old board could survive as an empty session (the stub) that only refers to the session with its
// conversation (the target). This migration merges them into one session, with the card's state and the conversation.
import fs from 'node:fs/promises';
import path from 'node:path';
import { z } from 'zod';
import { atomicWriteJson } from '@/main/core/atomicWrite';
import { isEnoent } from '@/main/core/errors';
import { isSessionId, type Session } from '@/shared/types/session';
import { compareTimestamps } from '@/shared/utils/timestamps';
import { usableItems } from '@/shared/utils/tolerant';
import { fileId, linkOf, readLinks, repairedRecord, type SessionLink } from './repairs';
import { readJson, readRecord, writeRecord } from './storedRecords';

const markerSchema = z.object({
  /** Stubs that were merged, but whose files could not be removed yet. */
  pendingDeletes: usableItems(z.string().refine(isSessionId)).catch(() => []),
});

/** Returns the number of stubs merged or, if an earlier startup merged them, the number of their files removed now. */
export async function mergeCrossLinkedStubs(sessionsDir: string): Promise<number> {
  const marker = path.join(sessionsDir, '.cross-links-merged');
  const { data: earlier } = markerSchema.safeParse(readJson(marker));
  if (earlier?.pendingDeletes.length === 0) return 0;
  const result = earlier ? await retryDeletes(sessionsDir, earlier.pendingDeletes) : await runMergeScan(sessionsDir);
  await atomicWriteJson(marker, result);
  return result.merged;
}

async function retryDeletes(sessionsDir: string, ids: readonly string[]) {
  const pendingDeletes: string[] = [];
  let merged = 0;
  for (const id of ids) {
    const file = path.join(sessionsDir, `${id}.json`);
    const raw = readRecord(file);
    // The user may have continued the session since then.
    if (raw && !linkOf(raw, file).isEmpty) continue;
    try {
      await fs.rm(file);
      merged++;
    } catch (error) {
      if (!isEnoent(error)) pendingDeletes.push(id);
    }
  }
  return { merged, pendingDeletes };
}

async function runMergeScan(sessionsDir: string) {
  const byId = new Map<string, SessionLink>();
  for (const link of await readLinks(sessionsDir)) {
    // The file that is named after the id takes precedence over a copy made by hand.
    if (!byId.has(link.id) || fileId(link.file) === link.id) byId.set(link.id, link);
  }
  const claims = countLinkClaimants(byId);
  const pendingDeletes: string[] = [];
  let merged = 0;
  for (const stub of byId.values()) {
    const target = mergeTargetFor(stub, byId, claims);
    const [stubRecord, targetRecord] = target ? [readRecord(stub.file), readRecord(target.file)] : [];
    if (!target || !stubRecord || !targetRecord) continue;
    await writeRecord(
      target.file,
      mergeStubIntoTarget(repairedRecord(stubRecord, stub.file), repairedRecord(targetRecord, target.file)),
    );
    merged++;
    await fs.rm(stub.file).catch(() => pendingDeletes.push(fileId(stub.file)));
  }
  return { merged, pendingDeletes };
}

/** Counts how many sessions refer to each session. */
function countLinkClaimants(byId: ReadonlyMap<string, SessionLink>): Map<string, number> {
  const claims = new Map<string, number>();
  for (const { id, acpSessionId: link } of byId.values()) {
    if (link && link !== id && byId.has(link)) claims.set(link, (claims.get(link) ?? 0) + 1);
  }
  return claims;
}

function mergeTargetFor(
  stub: SessionLink,
  byId: ReadonlyMap<string, SessionLink>,
  claims: ReadonlyMap<string, number>,
): SessionLink | undefined {
  const link = stub.acpSessionId;
  if (!link || link === stub.id || claims.get(link) !== 1 || !stub.isEmpty) return undefined;
  const target = byId.get(link);
  if (!target?.acpSessionId || target.isEmpty || linkChainLoops(stub, target, byId)) return undefined;
  return target;
}

function linkChainLoops(stub: SessionLink, target: SessionLink, byId: ReadonlyMap<string, SessionLink>): boolean {
  const seen = new Set([stub.id, target.id]);
  for (let id = target.acpSessionId; id; id = byId.get(id)?.acpSessionId) {
    if (seen.has(id)) return true;
    seen.add(id);
  }
  return false;
}

export function mergeStubIntoTarget(stub: Session, target: Session): Session {
  const isStubLater = compareTimestamps(stub.updatedAt, target.updatedAt) > 0;
  return {
    ...target,
    title: stub.title || target.title,
    firstPrompt: stub.firstPrompt,
    status: stub.status,
    needsInput: stub.needsInput,
    needsInputSince: stub.needsInputSince,
    blockedBy: stub.blockedBy,
    archived: stub.archived,
    commits: stub.commits,
    files: stub.files,
    additions: stub.additions,
    deletions: stub.deletions,
    baseRef: stub.baseRef,
    scope: stub.scope,
    permissionMode: stub.permissionMode,
    model: stub.model,
    project: target.project ?? stub.project,
    projectId: target.projectId || stub.projectId,
    repo: target.repo || stub.repo,
    updatedAt: isStubLater ? stub.updatedAt : target.updatedAt,
  };
}

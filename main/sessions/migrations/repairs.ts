// Repairs what earlier versions left inconsistent between session files: lost project ids, and empty files that were
// created in addition to a session's own.
import fs from 'node:fs/promises';
import path from 'node:path';
import type { Project } from '@/shared/types/project';
import type { Session } from '@/shared/types/session';
import { type RawSession, readSession } from '@/shared/types/storedSession';
import { asText } from '@/shared/utils/unknownValues';
import { reconcileProjectId } from '../sessionRecord';
import { runOnceGuarded, storedRecords, writeRecord } from './storedRecords';

/** Returns the number of sessions that were moved to another project. */
export async function reconcileProjectIds(
  sessionsDir: string,
  getProjects: () => Promise<readonly Project[]>,
): Promise<number> {
  const result = await runOnceGuarded(path.join(sessionsDir, '.reconciled-v2'), async () => {
    const projects = await getProjects();
    let changed = 0;
    if (projects.length === 0) return { reconciled: true, changed };
    for await (const { file, raw } of storedRecords(sessionsDir)) {
      if (!raw) continue;
      const projectId = asText(raw.projectId) ?? '';
      const matched = { projectId, repo: asText(raw.repo) ?? '', project: asText(raw.project) };
      reconcileProjectId(matched, projects);
      if (matched.projectId === projectId) continue;
      await writeRecord(file, { ...repairedRecord(raw, file), projectId: matched.projectId });
      changed++;
    }
    return { reconciled: true, changed };
  });
  return result?.changed ?? 0;
}

/** The ids that show which session files belong together. */
export interface SessionLink {
  file: string;
  id: string;
  acpSessionId: string | undefined;
  /** The user has written nothing in it: it has neither a conversation nor a queued prompt. */
  isEmpty: boolean;
}

const isEmptyList = (value: unknown): boolean =>
  (value ?? undefined) === undefined || (Array.isArray(value) && !value.some(Boolean));

export const fileId = (file: string): string => path.basename(file, '.json');

const recordId = (raw: RawSession, file: string): string =>
  asText(raw.id) || asText(raw.conversationId) || fileId(file);

/** Returns the record as every reader sees it. A record without an id uses the name of its file. */
export const repairedRecord = (raw: RawSession, file: string): Session =>
  readSession({ ...raw, id: recordId(raw, file) });

export const linkOf = (raw: RawSession, file: string): SessionLink => ({
  file,
  id: recordId(raw, file),
  acpSessionId: asText(raw.acpSessionId) || asText(raw.sessionId),
  isEmpty: isEmptyList(raw.messages) && isEmptyList(raw.queuedMessages),
});

export async function readLinks(sessionsDir: string): Promise<SessionLink[]> {
  const links: SessionLink[] = [];
  for await (const { file, raw } of storedRecords(sessionsDir)) if (raw) links.push(linkOf(raw, file));
  return links;
}

/** Empty sessions were sometimes created under the agent's id of another session. Returns the number removed. */
export async function removeShadowShells(sessionsDir: string): Promise<number> {
  const result = await runOnceGuarded(path.join(sessionsDir, '.shadow-shells-removed'), async () => {
    const links = await readLinks(sessionsDir);
    const owned = new Set(links.map(({ acpSessionId }) => acpSessionId));
    let removed = 0;
    for (const { file, acpSessionId, isEmpty } of links) {
      if (acpSessionId || !isEmpty || !owned.has(fileId(file))) continue;
      // A file that can't be removed does no harm.
      await fs.rm(file).then(
        () => removed++,
        () => {},
      );
    }
    return { removed };
  });
  return result?.removed ?? 0;
}

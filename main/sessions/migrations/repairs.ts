// Repairs what earlier versions left inconsistent between session files: project ids that were lost, and empty files
// that a session once got besides its own.
import fs from 'node:fs/promises';
import path from 'node:path';
import type { Project } from '@/shared/types/project';
import type { Session } from '@/shared/types/session';
import { type RawSession, readSession } from '@/shared/types/storedSession';
import { asText } from '@/shared/utils/unknownValues';
import { reconcileProjectId } from '../sessionRecord';
import { runOnceGuarded, storedRecords, writeRecord } from './storedRecords';

/** Gives the number of sessions that went to another project. */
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
      await writeRecord(file, { ...healRecord(raw, file), projectId: matched.projectId });
      changed++;
    }
    return { reconciled: true, changed };
  });
  return result?.changed ?? 0;
}

/** What tells which files belong together. */
export interface SessionLink {
  file: string;
  id: string;
  acpSessionId: string | undefined;
  /** It holds no word of the user's: neither a conversation nor a prompt that waits. */
  isEmpty: boolean;
}

const isEmptyList = (value: unknown): boolean =>
  (value ?? undefined) === undefined || (Array.isArray(value) && !value.some(Boolean));

export const fileId = (file: string): string => path.basename(file, '.json');

const recordId = (raw: RawSession, file: string): string =>
  asText(raw.id) || asText(raw.conversationId) || fileId(file);

/** As every reader gets it. Without an id of its own a record is found under its file's name. */
export const healRecord = (raw: RawSession, file: string): Session => readSession({ ...raw, id: recordId(raw, file) });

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

/** An empty session was sometimes made under the agent's id of another one. Gives the number of those removed. */
export async function removeShadowShells(sessionsDir: string): Promise<number> {
  const result = await runOnceGuarded(path.join(sessionsDir, '.shadow-shells-removed'), async () => {
    const links = await readLinks(sessionsDir);
    const owned = new Set(links.map(({ acpSessionId }) => acpSessionId));
    let removed = 0;
    for (const { file, acpSessionId, isEmpty } of links) {
      if (acpSessionId || !isEmpty || !owned.has(fileId(file))) continue;
      // One that stays does no harm.
      await fs.rm(file).then(
        () => removed++,
        () => {},
      );
    }
    return { removed };
  });
  return result?.removed ?? 0;
}

// What the user typed and has not sent, also before a reload or a restart: the latest draft that the page itself set for
// each session, and the texts for new ones. When a session is opened, its draft goes to the main process, whose own copy
// is older and never replaces it.
import { z } from 'zod';
import { type FileAttachment, fileAttachmentSchema } from '@/shared/types/attachment';
import type { SessionScope } from '@/shared/types/session';
import { keepStored, readStored } from '../storedRecord';

const STORAGE_PREFIX = 'vexel-draft:';
const NEW_SESSIONS_PREFIX = 'vexel-new-session-drafts:';
const ATTACHMENTS_PREFIX = 'vexel-draft-attachments:';

const newSessionDraftsSchema = z.record(z.string(), z.string());

const drafts = new Map<string, string>();

export function markDraftAuthoritative(sessionId: string, text: string): void {
  drafts.set(sessionId, text);
  try {
    localStorage.setItem(STORAGE_PREFIX + sessionId, text);
  } catch {
    // There is no room: this draft lasts as long as the page.
    forgetStoredDraft(sessionId);
  }
}

export const authoritativeDraft = (sessionId: string): string | undefined =>
  drafts.get(sessionId) ?? localStorage.getItem(STORAGE_PREFIX + sessionId) ?? undefined;

/** The next page knows nothing of it. */
export const forgetStoredDraft = (sessionId: string): void => localStorage.removeItem(STORAGE_PREFIX + sessionId);

/** Of a session's draft, which may name its pictures. */
export const storedAttachments = (sessionId: string): readonly FileAttachment[] =>
  readStored(ATTACHMENTS_PREFIX + sessionId, z.array(fileAttachmentSchema)) ?? [];

export const storeAttachments = (sessionId: string, attachments: readonly FileAttachment[]): void =>
  keepStored(ATTACHMENTS_PREFIX + sessionId, attachments.length > 0 ? attachments : undefined);

/** By the key that the mode's store has for them. */
export const storedComposeDrafts = (scope: SessionScope): Readonly<Record<string, string>> =>
  readStored(NEW_SESSIONS_PREFIX + scope, newSessionDraftsSchema) ?? {};

export const storeComposeDrafts = (scope: SessionScope, drafts: Readonly<Record<string, string>>): void =>
  keepStored(NEW_SESSIONS_PREFIX + scope, drafts);

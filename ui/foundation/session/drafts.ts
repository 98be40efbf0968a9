// The latest draft that the page itself set for each session, also before a reload or a restart. When a session is
// opened it goes to the main process, whose own copy is older and never replaces it.

const STORAGE_PREFIX = 'vexel-draft:';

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

// The latest draft that this page itself set for each session. When a session is opened it goes to the main process,
// whose own copy is older and never replaces it.

const drafts = new Map<string, string>();

export function markDraftAuthoritative(sessionId: string, text: string): void {
  drafts.set(sessionId, text);
}

export const authoritativeDraft = (sessionId: string): string | undefined => drafts.get(sessionId);

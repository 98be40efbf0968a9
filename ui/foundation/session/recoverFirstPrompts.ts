// Handles first prompts whose sessions were still being created when the page was reloaded or closed. The old page
// could neither send them nor return them to the composer after a failure.
import { HOME_PROJECT_ID } from '@/shared/types/project';
import { APP_MODES } from '@/shared/types/session';
import { deriveSessionTitle, isInTerminal } from '@/shared/utils/sessions';
import { useSessionDataStore } from '../stores/sessionDataStore';
import { showToast } from '../toast';
import { firstPromptId, isSinceLastChange, newSessionDraftId } from './drafts';
import { streamStoreForScope } from './sessionStores';

/**
 * Moves each prompt to the composer of its session or, if it has no session, back to the composer where it was typed.
 * Call this at startup: it waits for the list of sessions.
 */
export function recoverFirstPrompts(): void {
  const left = APP_MODES.flatMap((scope) => {
    const store = streamStoreForScope(scope);
    const beginning = firstPromptId(newSessionDraftId(scope, ''));
    const prompts = Object.values(store.getState().sessions).filter(({ sessionId }) => sessionId.startsWith(beginning));
    return prompts.map(({ sessionId, draft }) => ({ scope, store, sentId: sessionId, text: draft.trim() }));
  });
  if (left.length === 0) return;
  const stop = useSessionDataStore.subscribe(({ isListed, sessions }) => {
    if (!isListed) return;
    stop();
    for (const { scope, store, sentId, text } of left) {
      const { moveDraft, discardDraft } = store.getState();
      // A session for the default project may be listed under another project id.
      const isForHome = sentId === firstPromptId(newSessionDraftId(scope, HOME_PROJECT_ID));
      const own = sessions.filter((session) => {
        const isInProject = firstPromptId(newSessionDraftId(scope, session.projectId || undefined)) === sentId;
        // The list doesn't contain prompts, and the agent or the user may have renamed the session.
        const isNew = isInProject && isSinceLastChange(Date.parse(session.createdAt));
        const isNamedAfter = session.title === deriveSessionTitle(text) && (isInProject || isForHome);
        return session.scope === scope && (isNew || isNamedAfter);
      });
      const unsent = own.find(({ lastUserPromptAt }) => !lastUserPromptAt);
      if (unsent) {
        // An agent in a terminal receives its first prompt when it starts.
        if (!isInTerminal(unsent)) moveDraft(sentId, unsent.id);
      } else if (!own.some(({ lastUserPromptAt = '' }) => isSinceLastChange(Date.parse(lastUserPromptAt)))) {
        moveDraft(sentId, sentId.slice(firstPromptId('').length));
        showToast('warn', 'Your prompt could not start a session. It is back in the composer where you typed it.');
      }
      discardDraft(sentId);
    }
  });
}

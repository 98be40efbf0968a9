// First prompts whose sessions were being created when the previous page ended: no page was left to send them, or to take
// them back after a failure.
import { HOME_PROJECT_ID } from '@/shared/types/project';
import { APP_MODES } from '@/shared/types/session';
import { deriveSessionTitle, isInTerminal } from '@/shared/utils/sessions';
import { useSessionDataStore } from '../stores/sessionDataStore';
import { showToast } from '../toast';
import { firstPromptId, isSinceLastChange, newSessionDraftId } from './drafts';
import { streamStoreForScope } from './sessionStores';

/**
 * Each prompt goes to the composer of its session or, if there is none, back to the composer that it came from. Call this
 * when the page starts: it waits for the list of sessions.
 */
export function settleLeftFirstPrompts(): void {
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
      // The default project itself may have another id.
      const isForHome = sentId === firstPromptId(newSessionDraftId(scope, HOME_PROJECT_ID));
      const own = sessions.filter((session) => {
        const isInProject = firstPromptId(newSessionDraftId(scope, session.projectId || undefined)) === sentId;
        // Lists carry no prompts, and the agent or the user may have given the session another title.
        const isNew = isInProject && isSinceLastChange(Date.parse(session.createdAt));
        const isNamedAfter = session.title === deriveSessionTitle(text) && (isInProject || isForHome);
        return session.scope === scope && (isNew || isNamedAfter);
      });
      const unsent = own.find(({ lastUserPromptAt }) => !lastUserPromptAt);
      if (unsent) {
        // An agent in a terminal begins with the prompt by itself.
        if (!isInTerminal(unsent)) moveDraft(sentId, unsent.id);
      } else if (!own.some(({ lastUserPromptAt = '' }) => isSinceLastChange(Date.parse(lastUserPromptAt)))) {
        moveDraft(sentId, sentId.slice(firstPromptId('').length));
        showToast('warn', 'Your prompt could not start a session. It is back in the composer where you typed it.');
      }
      discardDraft(sentId);
    }
  });
}

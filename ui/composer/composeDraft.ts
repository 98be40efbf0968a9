// Drafts for new sessions: which projects have one, and how long the choices made for a draft are kept.
import { useLayoutEffect, useRef } from 'react';
import { type LaunchChoices, newSessionDraftId } from '@/ui/foundation/session/drafts';
import type { ModeSessionStore } from '@/ui/foundation/session/sessionStore';
import { hasDraft, updateSession } from '@/ui/foundation/session/sessionRecord';
import type { FirstPrompt, SessionStoreValues } from '@/ui/foundation/session/types';

/** The projects with an unsent draft. */
export function projectIdsWithDraft({ scope, sessions }: SessionStoreValues): readonly string[] {
  const beginning = newSessionDraftId(scope, '');
  return Object.values(sessions).flatMap((session) =>
    session.sessionId.startsWith(beginning) && hasDraft(session) ? session.sessionId.slice(beginning.length) : [],
  );
}

/** The prompt that was sent from this composer and whose session will replace it. */
export const promptOnItsWay = ({ firstPrompts }: SessionStoreValues, draftId: string): FirstPrompt | undefined =>
  firstPrompts.find((prompt) => prompt.draftId === draftId && prompt.ownsComposer);

/**
 * Choices belong to the draft that they were made for. While that draft is empty, they follow the user to another
 * project. They are discarded when the composer closes.
 */
export function useShownDraft(store: ModeSessionStore, draftId: string): void {
  const carried = useRef<LaunchChoices>(undefined);
  useLayoutEffect(() => {
    store.setState((state) =>
      updateSession(state, draftId, (draft) => (hasDraft(draft) ? draft : { ...draft, choices: carried.current })),
    );
    return () => {
      const state = store.getState();
      const draft = state.sessions[draftId];
      // The next project may not have this branch.
      const { branch: _branch, ...choices } = draft?.choices ?? {};
      carried.current = promptOnItsWay(state, draftId) || (draft && hasDraft(draft)) ? undefined : choices;
    };
  }, [store, draftId]);
}

// Drafts for new sessions: which projects have one, and how long the choices made for a draft are kept.
import { useLayoutEffect, useRef } from 'react';
import { type LaunchChoices, firstPromptId, newSessionDraftId } from '@/ui/foundation/session/drafts';
import type { ModeSessionStore } from '@/ui/foundation/session/sessionStore';
import { hasDraft, updateSession } from '@/ui/foundation/session/sessionRecord';
import type { SessionStoreValues } from '@/ui/foundation/session/types';

/** The projects with an unsent draft. */
export const projectIdsWithDraft = (state: SessionStoreValues): readonly string[] =>
  projectIdsAfter(newSessionDraftId(state.scope, ''), state);

/** The projects whose first prompt is being sent. */
export const projectIdsWithFirstPrompt = (state: SessionStoreValues): readonly string[] =>
  projectIdsAfter(firstPromptId(newSessionDraftId(state.scope, '')), state);

function projectIdsAfter(beginning: string, { sessions }: SessionStoreValues): readonly string[] {
  return Object.values(sessions).flatMap((session) =>
    session.sessionId.startsWith(beginning) && hasDraft(session) ? session.sessionId.slice(beginning.length) : [],
  );
}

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
      const { [draftId]: draft, [firstPromptId(draftId)]: sent } = store.getState().sessions;
      // The next project may not have this branch.
      const { branch: _branch, ...choices } = draft?.choices ?? {};
      carried.current = sent?.draft || (draft && hasDraft(draft)) ? undefined : choices;
    };
  }, [store, draftId]);
}

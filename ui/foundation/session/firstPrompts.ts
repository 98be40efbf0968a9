// The first prompts of sessions that are still being created, which may take as long as a checkout.
import { forgetSubmitted, keepSubmitted, takePromptId } from './drafts';
import { hasDraft, updateKnownSession, updateSession } from './sessionRecord';
import { withMovedDraft } from './steering';
import type { SessionStoreActions, StoreAccess } from './types';

export function firstPromptActions(store: StoreAccess) {
  const { getState, setState } = store;
  const find = (promptId: string) => getState().firstPrompts.find(({ id }) => id === promptId);

  return {
    startComposingNew() {
      const { firstPrompts } = getState();
      // What is chosen in these composers was meant for the earlier prompts.
      for (const { draftId } of firstPrompts.filter((prompt) => prompt.ownsComposer))
        updateKnownSession(store, draftId, (draft) => (hasDraft(draft) ? draft : { ...draft, choices: undefined }));
      setState({
        activeSessionId: undefined,
        fallbackSessionId: undefined,
        isComposingNew: true,
        firstPrompts: firstPrompts.map((prompt) => ({ ...prompt, ownsComposer: false })),
      });
    },
    submitFirstPrompt(draftId) {
      const { draft, attachments, choices } = getState().sessions[draftId]!;
      const prompt = { id: takePromptId(draftId), draftId, prompt: draft, attachments, choices, ownsComposer: true };
      keepSubmitted(draftId, prompt);
      // The composer stays until the session can show the prompt, whatever events about the tabs arrive before that.
      setState(({ firstPrompts }) => ({ firstPrompts: [...firstPrompts, prompt], isComposingNew: true }));
      updateKnownSession(store, draftId, (session) => ({ ...session, draft: '', attachments: [] }));
      return prompt;
    },
    showFirstPrompt(promptId, sessionId) {
      const shown = find(promptId);
      if (!shown || shown.bubble) return;
      const id = getState().addUserMessage(sessionId, shown.prompt, { attachments: shown.attachments });
      setState(({ firstPrompts }) => ({
        firstPrompts: firstPrompts.map((prompt) =>
          prompt === shown ? { ...prompt, bubble: { sessionId, id } } : prompt,
        ),
      }));
    },
    hideFirstPrompt(promptId) {
      const prompt = find(promptId);
      if (prompt?.bubble) getState().dropUndeliverableMessage(prompt.bubble.sessionId, prompt.bubble.id);
      return prompt !== undefined;
    },
    stopFirstPrompt(sessionId) {
      const { firstPrompts, sessions, recoverBouncedDraft, forgetFirstPrompt } = getState();
      // Once the prompt has been sent, it has another bubble.
      const stopped = firstPrompts.find(({ bubble }) => bubble && sessions[sessionId]?.messages.has(bubble.id));
      if (!stopped) return;
      recoverBouncedDraft(sessionId, { ...stopped, bubbleId: stopped.bubble?.id });
      forgetSubmitted(stopped.draftId, stopped.id);
      forgetFirstPrompt(stopped.id);
    },
    returnFirstPrompt(promptId) {
      const { hideFirstPrompt, sessions } = getState();
      const returned = find(promptId);
      if (!returned) return;
      const { draftId, prompt, attachments, ownsComposer } = returned;
      hideFirstPrompt(promptId);
      // The choices in its own composer may be newer.
      const choices = ownsComposer ? sessions[draftId]?.choices : returned.choices;
      const moved = { draft: prompt, attachments, choices };
      updateSession(store, draftId, (draft) => withMovedDraft(draft, moved));
      forgetSubmitted(draftId, promptId);
    },
    forgetFirstPrompt: (promptId) =>
      setState(({ firstPrompts }) => ({ firstPrompts: firstPrompts.filter(({ id }) => id !== promptId) })),
  } satisfies Partial<SessionStoreActions>;
}

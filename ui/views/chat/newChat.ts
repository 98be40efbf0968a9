// Starts a chat with its first prompt.
import { LOCAL_SESSION_ENVIRONMENT } from '@/shared/types/session';
import type { NewSessionInput } from '@/ui/composer/newSession';
import { ipc } from '@/ui/foundation/ipc';
import { activeSession } from '@/ui/foundation/session/sessionRecord';
import { useChatStore } from '@/ui/foundation/session/sessionStore';
import { replaceComposer, seedPromptOnCreate } from '../sessions/composeSubmit';

const store = useChatStore;

/** Returns the chat for the prompt: the one on screen if it is still empty, otherwise a new one. */
async function openTarget({ promptId, firstPrompt }: NewSessionInput): Promise<string> {
  const open = activeSession(store.getState());
  // The user may have opened another chat since, whose messages are still loading.
  if (open?.timelineHydrated && open.timeline.length === 0) {
    await ipc.switchTab(open.sessionId);
    return open.sessionId;
  }
  const { sessionId } = await ipc.newSession(firstPrompt, 'chat', {
    isWorktree: false,
    environment: LOCAL_SESSION_ENVIRONMENT,
    promptId,
  });
  return sessionId;
}

/** Resolves like `replaceComposer`. Rejects without changing anything if the chat could not be created. */
export async function handleNewChat(input: NewSessionInput): Promise<string | undefined> {
  const id = await openTarget(input);
  const chat = { id, scope: 'chat', codeMode: 'chat', projectId: '' } as const;
  seedPromptOnCreate(store, chat, input);
  return replaceComposer(store, chat, input);
}

// Starts a chat with its first prompt.
import { LOCAL_SESSION_ENVIRONMENT } from '@/shared/types/session';
import type { NewSessionInput } from '@/ui/composer/newSession';
import { ipc } from '@/ui/foundation/ipc';
import { useChatStore } from '@/ui/foundation/session/sessionStore';
import { replaceComposer, seedPromptOnCreate } from '../sessions/composeSubmit';

const store = useChatStore;

/** Returns the chat for the prompt. */
async function openTarget({ promptId, firstPrompt }: NewSessionInput, emptyChatId?: string): Promise<string> {
  if (emptyChatId !== undefined) {
    // The user may have opened another chat since.
    if (store.getState().activeSessionId === emptyChatId) await ipc.switchTab(emptyChatId);
    return emptyChatId;
  }
  const { sessionId } = await ipc.newSession(firstPrompt, 'chat', {
    isWorktree: false,
    environment: LOCAL_SESSION_ENVIRONMENT,
    promptId,
  });
  return sessionId;
}

/**
 * Uses the chat in which the user has written the prompt if it already exists, otherwise a new one. Rejects without
 * changing anything if the chat could not be created.
 */
export async function handleNewChat(input: NewSessionInput, emptyChatId?: string): Promise<void> {
  const id = await openTarget(input, emptyChatId);
  const chat = { id, scope: 'chat', codeMode: 'chat', projectId: '' } as const;
  seedPromptOnCreate(store, chat, input);
  await replaceComposer(store, chat, input);
}

// Starts a chat with its first prompt.
import { LOCAL_SESSION_ENVIRONMENT } from '@/shared/types/session';
import type { NewSessionInput } from '@/ui/composer/newSession';
import { ipc } from '@/ui/foundation/ipc';
import { useChatStore } from '@/ui/foundation/session/sessionStore';
import { sendFirstPrompt } from '../sessions/composeSubmit';

/** Uses the chat on screen if it is empty, otherwise a new one. */
export function handleNewChat(input: NewSessionInput): Promise<void> {
  const { activeSessionId: emptyChatId } = useChatStore.getState();
  return sendFirstPrompt(input, async ({ id: promptId, prompt }) => {
    const chat = { scope: 'chat', codeMode: 'chat', projectId: '' } as const;
    if (emptyChatId !== undefined) {
      // The user may have opened another chat since.
      if (useChatStore.getState().activeSessionId === emptyChatId) await ipc.switchTab(emptyChatId);
      return { ...chat, id: emptyChatId };
    }
    const options = { isWorktree: false, environment: LOCAL_SESSION_ENVIRONMENT, promptId };
    const { sessionId } = await ipc.newSession(prompt, 'chat', options);
    return { ...chat, id: sessionId };
  });
}

// Begins a chat with the prompt that was typed for it.
import { LOCAL_SESSION_ENVIRONMENT } from '@/shared/types/session';
import type { NewSessionInput } from '@/ui/composer/newSession';
import { ipc } from '@/ui/foundation/ipc';
import { activeSession } from '@/ui/foundation/session/sessionRecord';
import { useChatSessionStore } from '@/ui/foundation/session/sessionStore';
import { seedPromptOnCreate } from '../sessions/composeSubmit';

const store = useChatSessionStore;

/** The chat that the prompt begins: the one on screen while nothing was said in it, else one made for it. */
async function openTarget(firstPrompt: string): Promise<string> {
  const open = activeSession(store.getState());
  if (open && open.timeline.length === 0) {
    await ipc.switchTab(open.sessionId, firstPrompt);
    return open.sessionId;
  }
  // The composer stays until the prompt can stand in the new chat, whatever is told of the tabs meanwhile.
  store.getState().startComposingNew();
  const { sessionId } = await ipc.newSession(firstPrompt, 'chat', {
    isWorktree: false,
    environment: LOCAL_SESSION_ENVIRONMENT,
  });
  return sessionId;
}

/** Ends when the chat has its prompt. It fails when there is no chat to send the prompt to; nothing has changed then. */
export async function handleNewChat(input: NewSessionInput): Promise<void> {
  seedPromptOnCreate(store, await openTarget(input.firstPrompt), input);
}

// What the sidebar does with chats. The main process owns the tabs: only the selection moves before it has answered.
import { ipc } from '@/ui/foundation/ipc';
import { useChatSessionStore } from '@/ui/foundation/session/sessionStore';
import { openSession, run } from '../sessions/openSession';

export const openChat = (sessionId: string, operation: 'switchTab' | 'openSession'): Promise<void> =>
  openSession('chat', sessionId, operation);

/** The composer for a new chat shows at once, and no list of tabs from before the click takes it away. */
export function startNewChat(): void {
  useChatSessionStore.getState().startComposingNew();
  run('startNewChat', ipc.startNewChat('chat'));
}

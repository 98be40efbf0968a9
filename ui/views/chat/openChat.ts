// Opens chats from the sidebar. The main process owns the tabs, so only the selection changes before it answers.
import { ipc } from '@/ui/foundation/ipc';
import { useChatStore } from '@/ui/foundation/session/sessionStore';
import { openSession } from '../sessions/openSession';
import { logFailure } from '../sessions/requestFailures';

export const openChat = (sessionId: string, operation: 'switchTab' | 'openSession'): Promise<void> =>
  openSession('chat', sessionId, operation);

/** Shows the composer for a new chat immediately, and keeps it if a tab list from before the click arrives. */
export function startNewChat(): void {
  useChatStore.getState().startComposingNew();
  logFailure('startNewChat', ipc.startNewChat('chat'));
}

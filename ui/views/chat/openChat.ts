// What the sidebar does with chats. The main process owns the tabs: only the selection moves before it has answered.
import { ipc } from '@/ui/foundation/ipc';
import { authoritativeDraft } from '@/ui/foundation/session/drafts';
import { useChatSessionStore } from '@/ui/foundation/session/sessionStore';
import { openCommittedSession } from '@/ui/foundation/session/sessionStores';
import { showToast } from '@/ui/foundation/toast';

function tellOpenError(error: unknown): void {
  console.error('[openChat] failed:', error);
  showToast('error', error instanceof Error ? error.message : 'The conversation could not be opened.');
}

/** `switchTab` for a chat that is open as a tab, `openSession` for any other. */
export async function openChat(sessionId: string, operation: 'switchTab' | 'openSession'): Promise<void> {
  await openCommittedSession(
    'chat',
    sessionId,
    () => ipc[operation](sessionId, authoritativeDraft(sessionId)),
    tellOpenError,
  );
  // Once it is on screen it needn't call for attention; a question that waits in it still does.
  if (useChatSessionStore.getState().activeSessionId === sessionId)
    run('markSessionSeen', ipc.markSessionSeen(sessionId));
}

/** The composer for a new chat shows at once, and no list of tabs from before the click takes it away. */
export function startNewChat(): void {
  useChatSessionStore.getState().startComposingNew();
  run('startNewChat', ipc.startNewChat('chat'));
}

/** The lists follow when the main process tells of the change. */
export function run(name: string, request: Promise<unknown>): void {
  request.catch((error: unknown) => console.error(`[chat] ${name} failed:`, error));
}

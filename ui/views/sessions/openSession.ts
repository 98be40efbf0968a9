// Opens sessions from the sidebars.
import type { SessionScope } from '@/shared/types/session';
import { ipc } from '@/ui/foundation/ipc';
import { focusConversation } from '@/ui/foundation/kit/returnFocus';
import { whileOpening } from '@/ui/foundation/session/openRequests';
import { openCommittedSession, showOpenError, streamStoreForScope } from '@/ui/foundation/session/sessionStores';

/** Selects the session immediately. Use `switchTab` if the session is open as a tab, otherwise `openSession`. */
export async function openSession(
  scope: SessionScope,
  sessionId: string,
  operation: 'switchTab' | 'openSession' = 'openSession',
): Promise<void> {
  // A conversation that opens takes the focus from the clicked row. One that is already open has to be given it.
  const isOpen = streamStoreForScope(scope).getState().activeSessionId === sessionId;
  if (isOpen && !document.activeElement?.matches(':focus-visible')) focusConversation();
  await openCommittedSession(scope, sessionId, () => ipc[operation](sessionId));
}

/** For a session that is already selected: the main process opens it and sends its conversation. */
export const loadConversation = (sessionId: string): Promise<void> =>
  whileOpening(sessionId, () => ipc.openSession(sessionId)).catch(showOpenError);

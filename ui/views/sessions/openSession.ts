// Opens sessions from the sidebars.
import type { SessionScope } from '@/shared/types/session';
import { errorMessage, loggableError } from '@/ui/foundation/errorMessage';
import { ipc } from '@/ui/foundation/ipc';
import { authoritativeDraft } from '@/ui/foundation/session/drafts';
import { whileOpening } from '@/ui/foundation/session/openRequests';
import { openCommittedSession } from '@/ui/foundation/session/sessionStores';
import { showToast } from '@/ui/foundation/toast';

/** Logs a failure. There is no result to handle, because an event from the main process updates the lists. */
export function run(name: string, request: Promise<unknown>): void {
  request.catch((error: unknown) => console.error(`[sessions] ${name} failed:`, loggableError(error)));
}

/** Like `run`, but also shows the error. Without it, the user wouldn't know why a change in a list had no effect. */
export const runOrShowError = (name: string, request: Promise<unknown>): void =>
  run(
    name,
    request.catch((error: unknown) => {
      showToast('error', errorMessage(error));
      throw error;
    }),
  );

function showOpenError(error: unknown): void {
  console.error('[openSession] failed:', loggableError(error));
  showToast('error', error instanceof Error ? error.message : 'The conversation could not be opened.');
}

/** Selects the session immediately. Use `switchTab` if the session is open as a tab, otherwise `openSession`. */
export async function openSession(
  scope: SessionScope,
  sessionId: string,
  operation: 'switchTab' | 'openSession' = 'openSession',
): Promise<void> {
  await openCommittedSession(
    scope,
    sessionId,
    () => ipc[operation](sessionId, authoritativeDraft(sessionId)),
    showOpenError,
  );
}

/** For a session that is already selected: the main process opens it and sends its conversation. */
export const loadConversation = (sessionId: string): Promise<void> =>
  whileOpening(sessionId, () => ipc.openSession(sessionId, authoritativeDraft(sessionId))).catch(showOpenError);

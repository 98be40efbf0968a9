// How the sidebars bring a session onto the screen.
import type { SessionScope } from '@/shared/types/session';
import { errorMessage, withoutWords } from '@/ui/foundation/errorMessage';
import { ipc } from '@/ui/foundation/ipc';
import { authoritativeDraft } from '@/ui/foundation/session/drafts';
import { whileOpening } from '@/ui/foundation/session/openRequests';
import { openCommittedSession } from '@/ui/foundation/session/sessionStores';
import { showToast } from '@/ui/foundation/toast';

/** The lists follow when the main process tells of the change. */
export function run(name: string, request: Promise<unknown>): void {
  request.catch((error: unknown) => console.error(`[sessions] ${name} failed:`, withoutWords(error)));
}

/** The same for what the user has changed in a list: the row alone would not say that nothing came of it. */
export const runOrTell = (name: string, request: Promise<unknown>): void =>
  run(
    name,
    request.catch((error: unknown) => {
      showToast('error', errorMessage(error));
      throw error;
    }),
  );

function tellOpenError(error: unknown): void {
  console.error('[openSession] failed:', withoutWords(error));
  showToast('error', error instanceof Error ? error.message : 'The conversation could not be opened.');
}

/** Selects it at once. `switchTab` is for a session that is open as a tab, `openSession` for any other. */
export async function openSession(
  scope: SessionScope,
  sessionId: string,
  operation: 'switchTab' | 'openSession' = 'openSession',
): Promise<void> {
  await openCommittedSession(
    scope,
    sessionId,
    () => ipc[operation](sessionId, authoritativeDraft(sessionId)),
    tellOpenError,
  );
}

/** For a session that is selected already: has the main process open it and send its conversation. */
export const loadConversation = (sessionId: string): Promise<void> =>
  whileOpening(sessionId, () => ipc.openSession(sessionId, authoritativeDraft(sessionId))).catch(tellOpenError);

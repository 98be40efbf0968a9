// Reloads the page. It first passes the text in the composer to the main process, which returns it after the reload.
import { loggableError } from '@/ui/foundation/errorMessage';
import { ipc } from '@/ui/foundation/ipc';
import { streamStoreForScope } from '@/ui/foundation/session/sessionStores';
import { useUiStore } from '@/ui/foundation/stores/uiStore';

const DRAFT_WAIT_MS = 1000;

export async function reloadPage(): Promise<void> {
  try {
    const { activeSessionId = '', sessions } = streamStoreForScope(useUiStore.getState().activeAppMode).getState();
    const draft = sessions[activeSessionId]?.draft;
    const waited = new Promise((resolve) => setTimeout(resolve, DRAFT_WAIT_MS));
    if (draft) await Promise.race([ipc.switchTab(activeSessionId, draft), waited]);
  } catch (error) {
    console.error('[reloadPage] draft not kept:', loggableError(error));
  }
  location.reload();
}

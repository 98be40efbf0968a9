// Tells the main process which mode is on screen.
import { useEffect, useState } from 'react';
import { loggableError } from '@/ui/foundation/errorMessage';
import { ipc } from '@/ui/foundation/ipc';
import { useSessionStoreRef } from '@/ui/foundation/session/modeSession';

/** Returns true once the main process has reported which session is open in the mode. */
export function useRestoredTabs(): boolean {
  const store = useSessionStoreRef();
  const [isRestored, setRestored] = useState(() => store.getState().openIds.length > 0);
  useEffect(() => {
    // The main process answers with events: the open session's conversation, and the tabs.
    ipc
      .requestTabState(store.getState().scope)
      .catch((error: unknown) => console.error('[useRestoredTabs] requestTabState failed:', loggableError(error)))
      .finally(() => setRestored(true));
  }, [store]);
  return isRestored;
}

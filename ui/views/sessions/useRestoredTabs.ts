// Tells the main process which mode is on screen.
import { useEffect, useState } from 'react';
import { loggableError } from '@/ui/foundation/errorMessage';
import { ipc } from '@/ui/foundation/ipc';
import { useSessionStoreRef } from '@/ui/foundation/session/modeSession';
import { lastActiveProjectByScope } from '@/ui/foundation/session/sessionStores';
import { useSessionUiStore } from '@/ui/foundation/stores/sessionUiStore';

/** Returns true once the main process has reported which session is open in the mode. */
export function useRestoredTabs(): boolean {
  const store = useSessionStoreRef();
  const [isRestored, setRestored] = useState(() => store.getState().openIds.length > 0);
  useEffect(() => {
    const { scope } = store.getState();
    // The user may choose another project before the answer arrives, and that choice is newer than the open session.
    if (!lastActiveProjectByScope.has(scope))
      lastActiveProjectByScope.set(scope, useSessionUiStore.getState().activeProject);
    // The main process answers with events: the open session's conversation, and the tabs.
    ipc
      .requestTabState(scope)
      .catch((error: unknown) => console.error('[useRestoredTabs] requestTabState failed:', loggableError(error)))
      .finally(() => setRestored(true));
  }, [store]);
  return isRestored;
}

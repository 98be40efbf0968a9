// Turns the main process to the mode on screen.
import { useEffect, useState } from 'react';
import { withoutWords } from '@/ui/foundation/errorMessage';
import { ipc } from '@/ui/foundation/ipc';
import { useSessionStoreRef } from '@/ui/foundation/session/modeSession';

/** True once the main process has told which session is open in the mode. */
export function useRestoredTabs(): boolean {
  const store = useSessionStoreRef();
  const [isRestored, setRestored] = useState(() => store.getState().openIds.length > 0);
  useEffect(() => {
    // Answered by the conversation of the open session and by the tabs.
    ipc
      .requestTabState(store.getState().scope)
      .catch((error: unknown) => console.error('[useRestoredTabs] requestTabState failed:', withoutWords(error)))
      .finally(() => setRestored(true));
  }, [store]);
  return isRestored;
}

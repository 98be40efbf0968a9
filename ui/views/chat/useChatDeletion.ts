// Deletes chats from a list. No question is asked, so a click must never reach a row that it wasn't meant for.
import { useCallback, useLayoutEffect, useRef } from 'react';
import { ipc } from '@/ui/foundation/ipc';
import { showOutcome } from '../sessions/requestFailures';

/** Enough time for the user to notice that the rows have moved. */
const PAUSE_MS = 500;

/**
 * Deleting can take seconds, so some users click again, often just when the row disappears. `ids` are the rows in order;
 * for a moment after they have changed, nothing is deleted.
 */
export function useChatDeletion(ids: readonly string[]): (id: string) => void {
  const changedAt = useRef(-Infinity);
  const order = ids.join();
  useLayoutEffect(
    () => () => {
      changedAt.current = performance.now();
    },
    [order],
  );
  return useCallback((id) => {
    if (performance.now() - changedAt.current < PAUSE_MS) return;
    showOutcome('deleteSessionTab', 'Deleted', ipc.deleteSessionTab(id));
  }, []);
}

// What the page keeps for a session goes when the session has left the lists.
import type { SessionMetaView } from '@/bridge/events';
import { pruneDeadWorkPanelSessions } from '../panel/workPanelStores';
import { forgetStoredOf } from '../storedRecord';
import { useSubagentStore } from './subagentStore';

/** Gives the ids, own and harness's, of the sessions that the fresh list no longer holds. */
export function forgetGoneSessions(
  previous: readonly SessionMetaView[] | undefined,
  next: readonly SessionMetaView[],
): readonly string[] {
  if (!previous?.length) return [];
  const alive = new Set(next.map(({ id }) => id));
  const gone = previous
    .filter(({ id }) => !alive.has(id))
    .flatMap(({ id, acpSessionId }) => (acpSessionId ? [id, acpSessionId] : [id]));
  pruneDeadWorkPanelSessions(new Set(gone));
  for (const id of gone) useSubagentStore.getState().clearParent(id);
  forgetStoredOf(gone);
  return gone;
}

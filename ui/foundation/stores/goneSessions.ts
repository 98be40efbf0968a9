// Removes what the page keeps for a session once the session is no longer listed.
import type { SessionMeta } from '@/shared/types/session';
import { pruneDeadWorkPanelSessions } from '../panel/workPanelStores';
import { forgetStoredOf } from '../storedRecord';
import { useSubagentStore } from './subagentStore';

/** The data may be stored under either id, the session's own or the agent's. */
export function forgetGoneSessions(previous: readonly SessionMeta[], next: readonly SessionMeta[]): void {
  const alive = new Set(next.map(({ id }) => id));
  const gone = previous
    .filter(({ id }) => !alive.has(id))
    .flatMap(({ id, acpSessionId }) => (acpSessionId ? [id, acpSessionId] : [id]));
  if (gone.length === 0) return;
  pruneDeadWorkPanelSessions(new Set(gone));
  for (const id of gone) useSubagentStore.getState().clearParent(id);
  forgetStoredOf(gone);
}

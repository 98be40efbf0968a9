// What the page keeps for a session goes when the session has left the lists.
import type { SessionMeta } from '@/shared/types/session';
import { pruneDeadWorkPanelSessions } from '../panel/workPanelStores';
import { forgetStoredOf } from '../storedRecord';
import { useSubagentStore } from './subagentStore';

/** Under both ids, the session's own and the harness's. */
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

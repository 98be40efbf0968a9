// Keeps a mode's selection valid: if the selected session is no longer listed, the first one is selected.
import type { SessionScope } from '@/shared/types/session';
import { type ActiveProjectView, isSameProjectState } from '../stores/sessionUiStore';
import { lastActiveProjectByScope, streamStoreForScope } from './sessionStores';

type Sessions = readonly { id: string }[];

interface SelectableSessions {
  /** The sessions that the mode lists. */
  visible: Sessions;
  /** The sessions that may stay selected. */
  available: Sessions;
  /** The first session in the mode's order. */
  firstId: string | undefined;
  /** The project filter of the lists. */
  filter: ActiveProjectView;
  /** Must change whenever the order of the projects changes. */
  projectOrderKey: string;
}

/**
 * Each time a mode appears on screen, it needs a new guard. Call the returned function first, and then whenever its
 * argument changes. If it has selected another session, it returns the session's id.
 */
export function createSelectionGuard(scope: SessionScope) {
  const everAvailable = new Set<string>();
  let lastOrderKey: string | undefined;

  return ({ visible, available, firstId, filter, projectOrderKey }: SelectableSessions): string | undefined => {
    for (const { id } of available) everAvailable.add(id);
    const isReordered = lastOrderKey !== undefined && lastOrderKey !== projectOrderKey;
    const isFiltered = !isSameProjectState(lastActiveProjectByScope.get(scope) ?? filter, filter);
    lastOrderKey = projectOrderKey;
    lastActiveProjectByScope.set(scope, filter);

    const { activeSessionId, fallbackSessionId, isComposingNew, sessions, setActiveSession } =
      streamStoreForScope(scope).getState();
    if (isComposingNew) return undefined;
    if (activeSessionId !== undefined && !(isReordered && activeSessionId === fallbackSessionId)) {
      const isIn = (list: Sessions) => list.some(({ id }) => id === activeSessionId);
      // The session was just created or opened, and the lists don't include it yet.
      const isNew = !everAvailable.has(activeSessionId) && activeSessionId in sessions;
      if (isIn(visible) || (!isFiltered && (isNew || isIn(available)))) return undefined;
    }
    if (activeSessionId === firstId) return undefined;
    setActiveSession(firstId, { fallback: true });
    return firstId;
  };
}

// Keeps the selection of a mode valid: when the selected session is no longer among those shown, the first one in the
// sidebar's order takes its place.
import { useLayoutEffect, useMemo, useRef } from 'react';
import type { SessionScope, SessionMeta } from '@/shared/types/session';
import { sortSessionsPinnedFirst } from '@/shared/utils/sessionOrder';
import { isSameProjectState } from '@/ui/composer/launch/projectState';
import { streamStoreForScope } from '@/ui/foundation/session/sessionStores';
import { type ActiveProjectView, useSessionUiStore } from '@/ui/foundation/stores/sessionUiStore';
import { loadConversation } from './openSession';

type Sessions = readonly SessionMeta[];

/** Archived ones only for want of others. */
export function pickFirstSidebarSession(sessions: Sessions): SessionMeta | undefined {
  const sorted = sortSessionsPinnedFirst(sessions);
  return sorted.find(({ archived }) => !archived) ?? sorted[0];
}

export interface GuardOptions {
  /** Changes with the order of the projects. */
  projectOrderKey?: string;
  /** Every session that may stay selected; by default those that are shown. */
  availableSessions?: Sessions;
}

interface Memory {
  orderKey: string;
  filter: ActiveProjectView;
  everAvailable: Set<string>;
}

/** The project filter as each mode left it: a change made in another mode counts when the user comes back. */
const lastActiveProjectByScope = new Map<SessionScope, ActiveProjectView>();

/** One text for a list of ids, so that an equal list starts no check. */
const useIds = (sessions: Sessions): string => useMemo(() => sessions.map(({ id }) => id).join('\n'), [sessions]);

export function useModeSelectionGuard(
  scope: SessionScope,
  visibleSessions: Sessions,
  pickFirst: (sessions: Sessions) => SessionMeta | undefined = pickFirstSidebarSession,
  { projectOrderKey = '', availableSessions = visibleSessions }: GuardOptions = {},
): void {
  const filter = useSessionUiStore((state) => state.activeProject);
  const firstId = useMemo(() => pickFirst(visibleSessions)?.id, [pickFirst, visibleSessions]);
  const visible = useIds(visibleSessions);
  const available = useIds(availableSessions);
  const memory = useRef<Memory>(null);

  // Before the paint, or a session would show for a moment that is not there any more.
  useLayoutEffect(() => {
    const last = (memory.current ??= {
      orderKey: projectOrderKey,
      filter: lastActiveProjectByScope.get(scope) ?? filter,
      everAvailable: new Set(),
    });
    const availableIds = available.split('\n');
    for (const id of availableIds) last.everAvailable.add(id);
    const isReordered = last.orderKey !== projectOrderKey;
    const isFiltered = !isSameProjectState(last.filter, filter);
    last.orderKey = projectOrderKey;
    last.filter = filter;

    const store = streamStoreForScope(scope).getState();
    const { activeSessionId: activeId, fallbackSessionId, isComposingNew, sessions } = store;
    if (isComposingNew) return;
    if (activeId !== undefined && !(isReordered && activeId === fallbackSessionId)) {
      // Just created or opened: the lists do not know it yet.
      const isNew = !last.everAvailable.has(activeId) && activeId in sessions;
      const mayStay = !isFiltered && (isNew || availableIds.includes(activeId));
      if (mayStay || visible.split('\n').includes(activeId)) return;
    }
    if (activeId !== firstId) {
      store.setActiveSession(firstId, { fallback: true });
      if (firstId !== undefined) void loadConversation(firstId);
    }
  }, [scope, filter, visible, available, firstId, projectOrderKey]);

  useLayoutEffect(
    () => () => {
      if (memory.current) lastActiveProjectByScope.set(scope, memory.current.filter);
    },
    [scope],
  );
}

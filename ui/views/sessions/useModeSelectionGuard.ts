// Keeps a mode's selection valid: if the selected session is no longer listed, the first one is selected.
import { useLayoutEffect, useMemo, useRef } from 'react';
import type { SessionScope, SessionMeta } from '@/shared/types/session';
import { sortSessionsPinnedFirst } from '@/shared/utils/sessionOrder';
import { isSameProjectState } from '@/ui/composer/launch/projectState';
import { streamStoreForScope } from '@/ui/foundation/session/sessionStores';
import { type ActiveProjectView, useSessionUiStore } from '@/ui/foundation/stores/sessionUiStore';
import { loadConversation } from './openSession';

type Sessions = readonly SessionMeta[];

/** Picks an archived session only if there are no others. */
export function pickFirstSidebarSession(sessions: Sessions): SessionMeta | undefined {
  const sorted = sortSessionsPinnedFirst(sessions);
  return sorted.find(({ archived }) => !archived) ?? sorted[0];
}

export interface GuardOptions {
  /** Must change whenever the order of the projects changes. */
  projectOrderKey?: string;
  /** The sessions that may stay selected. Defaults to the visible ones. */
  availableSessions?: Sessions;
}

interface Memory {
  orderKey: string;
  filter: ActiveProjectView;
  everAvailable: Set<string>;
}

/** The project filter when the user last left each mode, so that a change made in another mode is noticed on return. */
const lastActiveProjectByScope = new Map<SessionScope, ActiveProjectView>();

/** Joins the ids into one string, so that an equal list doesn't rerun the effect. */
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

  // Use a layout effect, otherwise a session that no longer exists would be painted for a moment.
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
      // The session was just created or opened, and the lists don't include it yet.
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

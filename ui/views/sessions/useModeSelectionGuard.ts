// Keeps a mode's selection valid: if the selected session is no longer listed, the first one is selected.
import { useLayoutEffect, useMemo, useState } from 'react';
import type { SessionScope, SessionMeta } from '@/shared/types/session';
import { sortSessionsPinnedFirst } from '@/shared/utils/sessionOrder';
import { createSelectionGuard } from '@/ui/foundation/session/selectionGuard';
import { useSessionUiStore } from '@/ui/foundation/stores/sessionUiStore';
import { loadConversation } from './openSession';

type Sessions = readonly SessionMeta[];

/** Picks an archived session only if there are no others. */
export function pickFirstSidebarSession(sessions: Sessions): SessionMeta | undefined {
  const sorted = sortSessionsPinnedFirst(sessions);
  return sorted.find(({ archived }) => !archived) ?? sorted[0];
}

export interface GuardOptions {
  projectOrderKey?: string;
  /** The sessions that may stay selected. Defaults to the visible ones. */
  availableSessions?: Sessions;
}

export function useModeSelectionGuard(
  scope: SessionScope,
  visibleSessions: Sessions,
  pickFirst: (sessions: Sessions) => SessionMeta | undefined = pickFirstSidebarSession,
  { projectOrderKey = '', availableSessions = visibleSessions }: GuardOptions = {},
): void {
  const filter = useSessionUiStore((state) => state.activeProject);
  const firstId = useMemo(() => pickFirst(visibleSessions)?.id, [pickFirst, visibleSessions]);
  const [keepValid] = useState(() => createSelectionGuard(scope));

  // Use a layout effect, otherwise a session that no longer exists would be painted for a moment.
  useLayoutEffect(() => {
    const selectedId = keepValid({
      visible: visibleSessions,
      available: availableSessions,
      firstId,
      filter,
      projectOrderKey,
    });
    if (selectedId !== undefined) void loadConversation(selectedId);
  }, [keepValid, visibleSessions, availableSessions, firstId, filter, projectOrderKey]);
}

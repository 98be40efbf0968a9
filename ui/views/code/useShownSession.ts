// Which code session is on screen.
import { useCallback, useEffect, useLayoutEffect, useMemo } from 'react';
import type { SessionMetaView } from '@/bridge/events';
import type { Project } from '@/shared/types/project';
import { projectOrderKey } from '@/shared/utils/projects';
import { ipc } from '@/ui/foundation/ipc';
import { isBeingOpened } from '@/ui/foundation/session/openRequests';
import { useCodeSessionStore } from '@/ui/foundation/session/sessionStore';
import { BULK_ERROR_KEY, useSessionDataStore } from '@/ui/foundation/stores/sessionDataStore';
import { filterSessionsByProject } from '@/ui/foundation/stores/sessionLists';
import { useSessionUiStore } from '@/ui/foundation/stores/sessionUiStore';
import { loadConversation, run } from '../sessions/openSession';
import { useModeSelectionGuard } from '../sessions/useModeSelectionGuard';
import { pickFirstCodeProjectSession } from './projectGroups';

export interface CodeSessions {
  projects: readonly Project[];
  /** Those of all projects. */
  sessions: readonly SessionMetaView[];
}

/** It is selected, and its conversation loaded. `isEmpty` once there is certainly none to show. */
export function useShownSession({ projects, sessions }: CodeSessions) {
  const activeProject = useSessionUiStore((state) => state.activeProject);
  const visible = useMemo(() => filterSessionsByProject(sessions, activeProject), [sessions, activeProject]);
  const pickFirst = useCallback(
    (candidates: readonly SessionMetaView[]) => pickFirstCodeProjectSession(projects, candidates),
    [projects],
  );
  useModeSelectionGuard('code', visible, pickFirst, {
    projectOrderKey: projectOrderKey(projects),
    availableSessions: sessions,
  });

  const isComposing = useCodeSessionStore((state) => state.isComposingNew);
  const activeId = useCodeSessionStore((state) => state.activeSessionId);
  const tabs = useCodeSessionStore((state) => state.tabs);
  const isListed = useSessionDataStore(({ sessionListError }) => sessionListError[BULK_ERROR_KEY] === null);
  const first = useMemo(() => pickFirst(visible), [pickFirst, visible]);
  const isActive = ({ id }: SessionMetaView) => id === activeId;
  // The tabs know a session that is new, or open since before the lists came.
  const shown =
    activeId === undefined ? (isComposing ? undefined : first) : (sessions.find(isActive) ?? tabs.find(isActive));

  const shownId = shown?.id;
  const isLoaded = useCodeSessionStore((state) => !!state.sessions[shownId ?? '']?.timelineHydrated);
  useLayoutEffect(() => {
    if (shownId === undefined) return;
    const { activeSessionId, setActiveSession } = useCodeSessionStore.getState();
    if (activeSessionId === undefined) setActiveSession(shownId, { fallback: true });
    if (!isLoaded && !isBeingOpened(shownId)) void loadConversation(shownId);
  }, [shownId, isLoaded]);

  // It may have called for attention while another mode was on screen.
  useEffect(() => {
    const { activeSessionId } = useCodeSessionStore.getState();
    if (activeSessionId) run('markSessionSeen', ipc.markSessionSeen(activeSessionId));
  }, []);

  return { shown, isEmpty: isComposing || (isListed && activeId === undefined && !first) };
}

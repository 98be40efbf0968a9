// Chooses the session to show in a mode whose sessions belong to projects.
import { useLayoutEffect, useMemo } from 'react';
import type { SessionScope, SessionMeta } from '@/shared/types/session';
import { useSessionStore, useSessionStoreRef } from '@/ui/foundation/session/modeSession';
import { isBeingOpened } from '@/ui/foundation/session/openRequests';
import { useSessionEntry } from '@/ui/foundation/stores/sessionDataStore';
import { loadConversation } from './openSession';
import { type GuardOptions, pickFirstSidebarSession, useModeSelectionGuard } from './useModeSelectionGuard';

interface ShownSessionOptions extends GuardOptions {
  pickFirst?: typeof pickFirstSidebarSession;
  /** Whether the sessions have been loaded. Until then there may be some that aren't listed yet. */
  isListed: boolean;
}

/** Selects the session and loads its conversation. `isEmpty` is true once it is certain that there is none to show. */
export function useShownSession(
  scope: SessionScope,
  visible: readonly SessionMeta[],
  { pickFirst = pickFirstSidebarSession, isListed, ...options }: ShownSessionOptions,
) {
  useModeSelectionGuard(scope, visible, pickFirst, options);

  const store = useSessionStoreRef();
  const isComposing = useSessionStore((state) => state.isComposingNew);
  const activeId = useSessionStore((state) => state.activeSessionId);
  // This also finds a session that is new or was opened before the lists were loaded.
  const active = useSessionEntry(activeId);
  const first = useMemo(() => pickFirst(visible), [pickFirst, visible]);
  const shown = activeId === undefined && !isComposing ? first : active;

  const shownId = shown?.id;
  const isLoaded = useSessionStore((state) => !!state.sessions[shownId ?? '']?.timelineHydrated);
  useLayoutEffect(() => {
    const { activeSessionId, setActiveSession } = store.getState();
    // If the guard has just changed the selection, this effect runs again.
    if (shownId === undefined || activeSessionId !== activeId) return;
    if (activeId === undefined) setActiveSession(shownId, { fallback: true });
    if (!isLoaded && !isBeingOpened(shownId)) void loadConversation(shownId);
  }, [store, shownId, activeId, isLoaded]);

  return { shown, isEmpty: isComposing || (isListed && activeId === undefined && !first) };
}

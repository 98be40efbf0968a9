// Opens a conversation from the search results in its mode, and scrolls to the hit.
import type { RefObject } from 'react';
import type { SessionSearchHit } from '@/shared/types/sessionSearch';
import { loggableError } from '@/ui/foundation/errorMessage';
import { closeDialogs } from '@/ui/foundation/exitToConversation';
import { ipc } from '@/ui/foundation/ipc';
import { useAgentTabStore } from '@/ui/foundation/panel/agentTabStore';
import { openCommittedSession, streamStoreForScope } from '@/ui/foundation/session/sessionStores';
import { findSessionByAnyId } from '@/ui/foundation/stores/sessionDataStore';
import { useUiStore } from '@/ui/foundation/stores/uiStore';
import { showToast } from '@/ui/foundation/toast';
import { settleShell } from '../shell/settleShell';
import { revealHit } from './revealHit';

function reportOpenFailure(error: unknown): void {
  console.error('[search] opening a conversation failed:', loggableError(error));
  showToast('error', (error instanceof Error && error.message) || 'could not open session');
}

interface OpenGuards {
  /** False once the user has closed this search. They may have begun another one since. */
  isOpen: RefObject<boolean>;
  /** Allows only one conversation to be opened at a time. */
  busy: RefObject<boolean>;
  /** Called with the agent's id of the conversation that is being opened. */
  setBusyHit(harnessSessionId: string | undefined): void;
}

export async function openSearchHit(hit: SessionSearchHit, { isOpen, busy, setBusyHit }: OpenGuards): Promise<void> {
  if (busy.current) return;
  busy.current = true;
  setBusyHit(hit.harnessSessionId);
  try {
    // If the session is unknown or was deleted since the search, create one: the agent still has the conversation.
    const known = findSessionByAnyId(hit.tavrinSessionId);
    const { sessionId, scope } = known
      ? { sessionId: known.id, scope: known.scope }
      : await ipc.adoptHarnessSession(hit.harnessSessionId);
    // If the user has closed the search in the meantime, they are busy with something else.
    if (!isOpen.current) return;
    const { activeAppMode, setActiveAppMode } = useUiStore.getState();
    if (activeAppMode !== scope) setActiveAppMode(scope);
    // Not every build offers all modes. If this one lacks the hit's mode, use the current mode.
    const mode = useUiStore.getState().activeAppMode;
    if (mode !== activeAppMode) await settleShell();
    const getState = () => {
      const { activeSessionId, sessions } = streamStoreForScope(mode).getState();
      if (useUiStore.getState().activeAppMode !== mode || activeSessionId !== sessionId) return 'left';
      return sessions[sessionId]?.earlierId ? 'loading' : 'whole';
    };
    const open = async () => {
      await ipc.openSession(sessionId);
      // A subagent's tab would hide the hit.
      useAgentTabStore.getState().setActiveTab(sessionId, '');
      // Otherwise, the user may already be typing in another dialog.
      if (isOpen.current) closeDialogs();
      revealHit(hit, getState);
    };
    await openCommittedSession(mode, sessionId, open, reportOpenFailure);
  } catch (error) {
    reportOpenFailure(error);
  } finally {
    busy.current = false;
    setBusyHit(undefined);
  }
}

// Opens a conversation that the search has found, in its mode and at the place that was found.
import type { RefObject } from 'react';
import type { SessionSearchHit } from '@/shared/types/sessionSearch';
import { withoutWords } from '@/ui/foundation/errorMessage';
import { ipc } from '@/ui/foundation/ipc';
import { useAgentTabStore } from '@/ui/foundation/panel/agentTabStore';
import { authoritativeDraft } from '@/ui/foundation/session/drafts';
import { openCommittedSession, streamStoreForScope } from '@/ui/foundation/session/sessionStores';
import { findSessionByAnyId } from '@/ui/foundation/stores/sessionDataStore';
import { useUiStore } from '@/ui/foundation/stores/uiStore';
import { showToast } from '@/ui/foundation/toast';
import { leaveDialogs } from '@/ui/foundation/useWayToConversation';
import { settleShell } from '../shell/settleShell';
import { revealHit } from './revealHit';

function reportOpenFailure(error: unknown): void {
  console.error('[search] opening a conversation failed:', withoutWords(error));
  showToast('error', (error instanceof Error && error.message) || 'could not open session');
}

export interface OpenGuards {
  /** One conversation is opened at a time. */
  busy: RefObject<boolean>;
  /** Takes the harness's id of the conversation that is being opened. */
  setBusyHit(harnessSessionId: string | undefined): void;
}

export async function openSearchHit(hit: SessionSearchHit, { busy, setBusyHit }: OpenGuards): Promise<void> {
  if (busy.current) return;
  busy.current = true;
  setBusyHit(hit.harnessSessionId);
  try {
    // One that was deleted since the search is taken up anew: the agent still has the conversation.
    const known = findSessionByAnyId(hit.tavrinSessionId);
    const { sessionId, scope } = known
      ? { sessionId: known.id, scope: known.scope }
      : await ipc.adoptHarnessSession(hit.harnessSessionId);
    const { activeAppMode, setActiveAppMode, searchOpen } = useUiStore.getState();
    // Whoever closed the search meanwhile has gone on with something else.
    if (!searchOpen) return;
    if (activeAppMode !== scope) {
      setActiveAppMode(scope);
      await settleShell();
    }
    // Not every build offers all modes: it opens in the one that is on screen now.
    const mode = useUiStore.getState().activeAppMode;
    const getState = () => {
      const { activeSessionId, sessions } = streamStoreForScope(mode).getState();
      if (useUiStore.getState().activeAppMode !== mode || activeSessionId !== sessionId) return 'left';
      return sessions[sessionId]?.earlierId ? 'loading' : 'whole';
    };
    const open = async () => {
      await ipc.openSession(sessionId, authoritativeDraft(sessionId));
      // A subagent's tab would lie over the place.
      useAgentTabStore.getState().setActiveTab(sessionId, '');
      leaveDialogs();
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

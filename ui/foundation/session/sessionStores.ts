// Finds the session store of a mode or of a session, and changes the selection in it.
import type { SessionScope } from '@/shared/types/session';
import { loggableError } from '../errorMessage';
import { findSessionByAnyId } from '../stores/sessionDataStore';
import { type ActiveProjectView, useSessionUiStore } from '../stores/sessionUiStore';
import { showToast } from '../toast';
import { whileOpening } from './openRequests';
import { type ModeSessionStore, useChatStore, useCodeSessionStore, useDesignSessionStore } from './sessionStore';

export function streamStoreForScope(scope: SessionScope): ModeSessionStore {
  if (scope === 'design') return useDesignSessionStore;
  return scope === 'code' ? useCodeSessionStore : useChatStore;
}

export const forEachSessionStreamStore = (fn: (store: ModeSessionStore) => void): void =>
  [useChatStore, useDesignSessionStore, useCodeSessionStore].forEach(fn);

export function streamStoreOwningSessionId(id: string | null | undefined): ModeSessionStore | undefined {
  if (!id) return undefined;
  return [useChatStore, useDesignSessionStore, useCodeSessionStore].find((store) => id in store.getState().sessions);
}

/**
 * The project filter when the user last selected a session in each mode, or when the mode last checked its selection. The
 * filter may change while another mode is on screen. If it has changed since, it decides which session the mode shows.
 */
export const lastActiveProjectByScope = new Map<SessionScope, ActiveProjectView>();

interface Selection {
  activeSessionId?: string;
  wasComposing: boolean;
}

/**
 * Selects a session. If it is a design session and the lists show a different project, they switch to the session's
 * project.
 */
export function commitActiveSession(scope: SessionScope, sessionId: string | undefined): void {
  const session = scope === 'design' && findSessionByAnyId(sessionId);
  if (session) useSessionUiStore.getState().followProject(scope, session.projectId);
  lastActiveProjectByScope.set(scope, useSessionUiStore.getState().activeProject);
  streamStoreForScope(scope).getState().setActiveSession(sessionId);
}

export function currentSelection(scope: SessionScope): Selection {
  const { activeSessionId, isComposingNew } = streamStoreForScope(scope).getState();
  return { activeSessionId, wasComposing: isComposingNew };
}

/** Undoes a selection, unless the user or an event has changed it since. */
export function rollbackCommittedSession(scope: SessionScope, sessionId: string, prev: Selection): void {
  const store = streamStoreForScope(scope);
  if (store.getState().activeSessionId !== sessionId) return;
  commitActiveSession(scope, prev.activeSessionId);
  store.setState({ isComposingNew: prev.wasComposing });
}

export function showOpenError(error: unknown): void {
  console.error('[openSession] failed:', loggableError(error));
  showToast('error', error instanceof Error ? error.message : 'The conversation could not be opened.');
}

/**
 * Shows a session immediately and has `dispatch` open it in the main process. Never rejects: a failure undoes the
 * selection.
 */
export async function openCommittedSession(
  scope: SessionScope,
  sessionId: string,
  dispatch: () => Promise<unknown>,
  onOpenError: (error: unknown) => void = showOpenError,
): Promise<void> {
  const prev = currentSelection(scope);
  commitActiveSession(scope, sessionId);
  try {
    await whileOpening(sessionId, dispatch);
  } catch (error) {
    rollbackCommittedSession(scope, sessionId, prev);
    onOpenError(error);
  }
}

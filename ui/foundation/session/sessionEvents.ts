// Events outside a session's turns: loaded conversations, tabs and lists, sign-in.
import type { MainEventOf } from '@/bridge/events';
import { keepEqual } from '../stores/storeUpdates';
import { buildLoadedCollections, pruneInactiveSessionTranscripts } from './loadedTranscript';
import { isBeingOpened } from './openRequests';
import { isTurnLive, withSession } from './sessionRecord';
import { settleRestoredCalls } from './toolCallEvents';
import { followRunningTurn } from './turnEvents';
import type { SessionStoreValues, SessionViewState } from './types';

export const cwd = (session: SessionViewState, event: MainEventOf<'cwd'>): SessionViewState => ({
  ...session,
  cwd: event.cwd,
});

export const authRequired = (session: SessionViewState): SessionViewState => ({
  ...session,
  authRequired: true,
  ...(isTurnLive(session) && { isQueueDueAfterSignIn: true }),
});

export function sessionStartupProgress(
  session: SessionViewState,
  event: MainEventOf<'sessionStartupProgress'>,
): SessionViewState {
  const { type: _type, sessionId: _sessionId, ...progress } = event;
  return {
    ...session,
    startupProgress: { ...progress, since: Date.now() },
    ...(event.state === 'starting' && { error: undefined, startupFailed: undefined }),
  };
}

type Values = SessionStoreValues;

export function tabState(state: Values, event: MainEventOf<'tabState'>): Partial<Values> {
  const activeSessionId = nextActiveSession(state, event);
  const running = new Set(event.streamingSessionIds);
  const sessions = activeSessionId === undefined ? state.sessions : withSession(state.sessions, activeSessionId);
  return {
    sessions: Object.keys(sessions).reduce(
      (followed, id) => withSession(followed, id, (session) => followRunningTurn(session, running.has(id))),
      sessions,
    ),
    activeSessionId,
    openIds: keepEqual(
      state.openIds,
      event.tabs.map(({ id }) => id),
    ),
    streamingSessionIds: keepEqual(state.streamingSessionIds, event.streamingSessionIds),
  };
}

/**
 * The page's own selection takes precedence over an older tab list. The main process chooses only if the page has no
 * selection or its tab was closed.
 */
function nextActiveSession(state: Values, event: MainEventOf<'tabState'>): string | undefined {
  const { scope, openIds, activeSessionId: current, isComposingNew } = state;
  const { activeSessionId: offered } = event;
  // The page has already selected what it is opening. If something else is selected now, the user has moved on.
  if ([current, offered].some((id) => id && isBeingOpened(id))) return current;
  if (offered === null) return undefined;
  const isOpen = (id: string) => event.tabs.some((tab) => tab.id === id);
  // If nothing is selected in Code or Design although the tabs are known, the chosen project has no sessions. A session
  // of another project must not replace its composer.
  const isUndecided = !isComposingNew && (scope === 'chat' || openIds.length === 0);
  const isFree = current === undefined ? isUndecided : openIds.includes(current) && !isOpen(current);
  return isFree && isOpen(offered) ? offered : current;
}

/** A conversation whose turn is still running is newer than its stored version. */
const isNewer = ({ streamPhase, timelineHydrated, messages }: SessionViewState): boolean =>
  streamPhase !== 'idle' && !!timelineHydrated && messages.size > 0;

/** The record of a remote session contains no more than what is already on screen. */
const hasAllOfRecord = (
  { timelineHydrated, timeline }: SessionViewState,
  { source }: MainEventOf<'loadMessages'>,
): boolean => source === 'record' && !!timelineHydrated && timeline.length > 0;

/** Whether the conversation on screen is newer than the stored one, or already contains all of it. */
export const supersedes = (session: SessionViewState, event: MainEventOf<'loadMessages'>): boolean =>
  isNewer(session) || hasAllOfRecord(session, event);

export function loadMessages(state: Values, sessionId: string, event: MainEventOf<'loadMessages'>): Partial<Values> {
  const before = state.sessions[sessionId];
  if (before && supersedes(before, event)) {
    // The beginning may still be loading. From now on, only the new version's can be read.
    const { earlierId } = event;
    return before.earlierId ? { sessions: { ...state.sessions, [sessionId]: { ...before, earlierId } } } : state;
  }
  const sessions = withSession(state.sessions, sessionId, (session) =>
    settleRestoredCalls(buildLoadedCollections(session, event)),
  );
  const isVisible = state.activeSessionId === undefined || state.activeSessionId === sessionId;
  return { sessions: (isVisible && pruneInactiveSessionTranscripts(sessions, sessionId)) || sessions };
}

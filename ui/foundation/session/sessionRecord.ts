// The record of one session in a session store: creating it, replacing it, and small helpers that read it.
import { latestDraft } from './drafts';
import { RowMap } from './rowMap';
import type { SessionStoreValues, SessionViewState } from './types';

export const emptySession = (id: string): SessionViewState => ({
  sessionId: id,
  messages: RowMap.of(),
  thoughts: RowMap.of(),
  toolCalls: RowMap.of(),
  artifacts: RowMap.of(),
  subagents: RowMap.of(),
  timeline: [],
  scrollSignal: 0,
  pendingRestoredToolCallUpdates: [],
  streamPhase: 'idle',
  awaitingResponse: false,
  needsInput: false,
  pendingApprovals: [],
  pendingElicitations: [],
  draft: '',
  attachments: [],
  queuedMessages: [],
  todosCollapsed: true,
});

type Sessions = SessionStoreValues['sessions'];
type Change = (session: SessionViewState) => SessionViewState;

/** Returns the same map if `change` returns the record unchanged. Creates a missing record first. */
export function withSession(sessions: Sessions, id: string, change: Change = (session) => session): Sessions {
  const before = sessions[id];
  const after = change(before ?? { ...emptySession(id), ...latestDraft(id) });
  return after === before ? sessions : { ...sessions, [id]: after };
}

/** For a store's `set`: replaces one record, after creating it if it is missing. */
export function updateSession<S extends SessionStoreValues>(
  state: S,
  id: string,
  change?: Change,
): S | Pick<S, 'sessions'> {
  const sessions = withSession(state.sessions, id, change);
  return sessions === state.sessions ? state : { sessions };
}

/** Like `updateSession`, but does nothing if the store doesn't contain the session. */
export const updateKnownSession = <S extends SessionStoreValues>(
  state: S,
  id: string,
  change: Change,
): S | Pick<S, 'sessions'> => (state.sessions[id] ? updateSession(state, id, change) : state);

export const activeSession = ({
  sessions,
  activeSessionId,
}: Pick<SessionStoreValues, 'sessions' | 'activeSessionId'>): SessionViewState | undefined =>
  activeSessionId === undefined ? undefined : sessions[activeSessionId];

/** True from the user's message until the turn has ended. */
export const isTurnLive = (session: Pick<SessionViewState, 'streamPhase' | 'awaitingResponse'>): boolean =>
  session.streamPhase !== 'idle' || session.awaitingResponse;

/** Whether the composer contains anything unsent. */
export const hasDraft = ({ draft, attachments }: Pick<SessionViewState, 'draft' | 'attachments'>): boolean =>
  draft.trim() !== '' || attachments.length > 0;

// The record of one session in a session store: creating it, replacing it, and small helpers that read it.
import { changesOf } from '../stores/storeUpdates';
import { latestDraft } from './drafts';
import { RowMap } from './rowMap';
import type { SessionStoreValues, SessionViewState, StoreAccess } from './types';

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

/** Replaces the record of a session, after creating it if it is missing. */
export const updateSession = ({ setState }: StoreAccess, id: string, change?: Change): void =>
  setState((state) => changesOf(state, { sessions: withSession(state.sessions, id, change) }));

/** Like `updateSession`, but does nothing if the store doesn't contain the session. */
export function updateKnownSession(store: StoreAccess, id: string, change: Change): void {
  if (store.getState().sessions[id]) updateSession(store, id, change);
}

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

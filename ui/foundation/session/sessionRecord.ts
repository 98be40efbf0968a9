// The record of one session in a session store: how it begins, how it is replaced, and small readings of it.
import { authoritativeDraft, storedAttachments, storedChoices } from './drafts';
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
  pendingSteerSubmissions: [],
  pendingSteerAcks: [],
  droppedSteerSubmissions: [],
  todosCollapsed: true,
});

type Sessions = SessionStoreValues['sessions'];
type Change = (session: SessionViewState) => SessionViewState;

/** The same map when the change gives the record itself back. A missing record is made first. */
export function withSession(sessions: Sessions, id: string, change: Change = (session) => session): Sessions {
  const before = sessions[id];
  const after = change(
    before ?? {
      ...emptySession(id),
      draft: authoritativeDraft(id) ?? '',
      attachments: storedAttachments(id),
      choices: storedChoices(id),
    },
  );
  return after === before ? sessions : { ...sessions, [id]: after };
}

/** For a store's `set`: one record replaced, made first when it is missing. */
export function updateSession<S extends SessionStoreValues>(
  state: S,
  id: string,
  change?: Change,
): S | Pick<S, 'sessions'> {
  const sessions = withSession(state.sessions, id, change);
  return sessions === state.sessions ? state : { sessions };
}

/** The same for a session that the store must already hold. */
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

/** From the user's message until the turn has ended. */
export const isTurnLive = (session: Pick<SessionViewState, 'streamPhase' | 'awaitingResponse'>): boolean =>
  session.streamPhase !== 'idle' || session.awaitingResponse;

/** Whether the composer holds anything that has not been sent. */
export const hasDraft = ({ draft, attachments }: Pick<SessionViewState, 'draft' | 'attachments'>): boolean =>
  draft.trim() !== '' || attachments.length > 0;

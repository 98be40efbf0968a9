// Applies events from the main process to a session store, each event in one synchronous update.
import type { MainEvent, MainEventOf, MainEventType } from '@/bridge/events';
import { maybeShowMemoryNotice } from '../memoryNotice';
import { useSessionConfigStore } from '../stores/sessionConfigStore';
import { findSessionByAnyId } from '../stores/sessionDataStore';
import { changesOf } from '../stores/storeUpdates';
import { closeDrainWindow } from './drainWindows';
import { withoutConversation } from './loadedTranscript';
import { receiveQueue } from './messageQueue';
import { replaceWhenComplete, showEarlierMessages } from './earlierMessages';
import { askApproval, askElicitation, withoutApprovals, withoutElicitations } from './prompts';
import { completesCompaction, completesTurn, maybeStartQueueDrain } from './queueDrain';
import * as around from './sessionEvents';
import { isTurnLive, updateKnownSession, updateSession } from './sessionRecord';
import * as steering from './steering';
import * as tools from './toolCallEvents';
import * as turn from './turnEvents';
import { agentActivity, turnFailed } from './turnProblems';
import type { SessionViewState, StoreAccess } from './types';

type Applier<T extends MainEventType> = (session: SessionViewState, event: MainEventOf<T>) => SessionViewState;

/** Events that change only the record of one session. */
const APPLIERS = {
  streamStart: turn.streamStart,
  streamToken: turn.streamToken,
  streamEnd: turn.streamEnd,
  thinkToken: turn.thinkToken,
  thinkDone: turn.thinkDone,
  artifact: turn.artifact,
  routedModel: turn.routedModel,
  backgroundRunStarted: turn.backgroundRunStarted,
  agentDone: turn.agentDone,
  agentStatus: turn.agentStatus,
  usageUpdate: turn.usageUpdate,
  todosUpdate: turn.todosUpdate,
  toolCall: tools.toolCall,
  toolCallUpdate: tools.toolCallUpdate,
  toolCallResult: tools.toolCallResult,
  error: turnFailed,
  agentActivity,
  steerAcknowledged: steering.steerAcknowledged,
  steerQueueDropped: steering.steerQueueDropped,
  streamCancelling: steering.streamCancelling,
  requestApproval: askApproval,
  approvalCancelled: (session, { toolCallIds }) =>
    withoutApprovals(session, ({ toolCallId }) => toolCallIds.includes(toolCallId)),
  elicitationRequest: askElicitation,
  elicitationCancelled: (session, { requestId }) =>
    withoutElicitations(session, ({ id }) => !requestId || id === requestId),
  cwd: around.cwd,
  authRequired: around.authRequired,
  sessionStartupProgress: around.sessionStartupProgress,
  userMessageSent: (session, { text, attachments, steerPending }) =>
    steering.withUserMessage(session, text, { attachments, steerPending }),
} satisfies { [T in MainEventType]?: Applier<T> };

/** The events that the store of the session's mode applies. */
export type SessionEvent = MainEventOf<keyof typeof APPLIERS | 'tabState' | 'loadMessages' | 'showFirstPrompt'>;

/** The session that an event is about, if it names one. */
export function getEventSessionId(event: MainEvent): string | undefined {
  const { sessionId } = event.type === 'agentStatus' ? event.status : (event as { sessionId?: unknown });
  return typeof sessionId === 'string' && sessionId !== '' ? sessionId : undefined;
}

export function applySessionEvent(store: StoreAccess, event: MainEvent): void {
  const { getState, setState } = store;
  if (event.type === 'tabState') return setState((state) => changesOf(state, around.tabState(state, event)));
  if (event.type === 'sessionMetasChanged') return leaveDeletedSession(store, event);

  const before = getState();
  const sessionId = getEventSessionId(event) ?? before.activeSessionId;
  if (sessionId === undefined) return;
  const session = before.sessions[sessionId];

  if (event.type === 'loadMessages') return loadMessages(store, sessionId, event);
  if (event.type === 'showFirstPrompt') return before.showFirstPrompt(event.promptId, sessionId);

  if (event.type === 'streamStart') useSessionConfigStore.getState().applyEvent(event);
  applyToRecord(store, sessionId, event);
  if (event.type === 'streamStart') closeDrainWindow(sessionId);
  if (event.type === 'agentDone') {
    if (!completesTurn(session, event)) return;
    void maybeShowMemoryNotice(before.scope);
    maybeStartQueueDrain(store, sessionId);
  }
  if (event.type === 'agentActivity' && completesCompaction(session, event)) maybeStartQueueDrain(store, sessionId);
}

function loadMessages(store: StoreAccess, sessionId: string, event: MainEventOf<'loadMessages'>): void {
  const { getState, setState } = store;
  if (event.isComplete) updateKnownSession(store, sessionId, withoutConversation);
  const session = getState().sessions[sessionId];
  useSessionConfigStore
    .getState()
    .hydrateSession(sessionId, event.context, { preserveExisting: session?.streamPhase === 'streaming' });
  receiveQueue(store, sessionId, event.context.queuedMessages);
  // A complete conversation stays on screen until all of the new version has been read. If only its end is on screen, it
  // is replaced immediately, because the beginning is missing either way.
  if (event.earlierId && session?.timelineHydrated && session.timeline.length > 0 && !session.earlierId) {
    if (!around.supersedes(session, event)) replaceWhenComplete(store, session, event);
    return;
  }
  setState((state) => changesOf(state, around.loadMessages(state, sessionId, event)));
  if (event.earlierId) showEarlierMessages(store, event);
  if (session?.isDrainDue && !isTurnLive(session)) maybeStartQueueDrain(store, sessionId);
}

function applyToRecord(store: StoreAccess, sessionId: string, event: MainEvent): void {
  const apply = APPLIERS[event.type as keyof typeof APPLIERS] as Applier<MainEventType> | undefined;
  if (apply) updateSession(store, sessionId, (session) => apply(session, event));
}

/** Call this while the list of sessions still contains the deleted session. */
function leaveDeletedSession({ getState, setState }: StoreAccess, event: MainEventOf<'sessionMetasChanged'>): void {
  const active = findSessionByAnyId(getState().activeSessionId);
  if (active && !event.sessions.some(({ id }) => id === active.id)) setState({ activeSessionId: undefined });
}

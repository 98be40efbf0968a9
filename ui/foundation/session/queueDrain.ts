// Sends queued prompts one at a time, each after the previous turn has ended cleanly.
import type { MainEventOf } from '@/bridge/events';
import type { SendOutcome } from '@/shared/types/message';
import type { QueuedMessage } from '@/shared/types/session';
import { isInTerminal } from '@/shared/utils/sessions';
import { loggableError } from '../errorMessage';
import { ipc } from '../ipc';
import { useSessionConfigStore, type ModelTurnPair } from '../stores/sessionConfigStore';
import { findSessionByAnyId } from '../stores/sessionDataStore';
import { forgetSubmitted } from './drafts';
import { closeDrainWindow, holdsDrainWindow, isDraining, openDrainWindow } from './drainWindows';
import { buildMessageInput } from './messageInput';
import { hasDraft, updateKnownSession } from './sessionRecord';
import type { SessionStoreActions, SessionViewState, StoreAccess } from './types';

/** The agent was stopped, or refused to answer. */
const UNCLEAN_STOP_REASONS: readonly string[] = ['cancelled', 'refusal'];

/** `session` is the record before this event. If the turn has failed, its phase is already "idle". */
export function completesTurn(
  session: SessionViewState | undefined,
  { aborted, stopReason }: MainEventOf<'agentDone'>,
): boolean {
  if (session?.streamPhase !== 'streaming' || session.authRequired) return false;
  return !aborted && !UNCLEAN_STOP_REASONS.includes(stopReason ?? '');
}

/**
 * `session` is the record before this event. After a compaction that the agent has begun by itself, queued prompts are
 * only sent if the user has submitted one of them during it. Otherwise, they continue to wait, for example because the
 * user has stopped a turn.
 */
export function completesCompaction(
  session: SessionViewState | undefined,
  { event }: MainEventOf<'agentActivity'>,
): boolean {
  const compaction = session?.turnActivity?.compaction;
  if (event.kind !== 'compaction_end' || event.errorMessage !== undefined || event.aborted) return false;
  if (!compaction || session?.streamPhase !== 'idle' || session.compactionAbortRequested) return false;
  const { reason, startedAt, turnEndedAt = startedAt } = compaction;
  return reason === 'manual' || session.queuedMessages.some(({ queuedAt }) => queuedAt >= turnEndedAt);
}

export function queueDrainActions(store: StoreAccess) {
  /** Makes a single update, and only if a session is waiting for sign-in. */
  const clearAuthPrompts = (matches: (id: string) => boolean = () => true) =>
    store.setState((state) => {
      const waiting = Object.values(state.sessions).filter(
        (session) => session.authRequired && matches(session.sessionId),
      );
      if (waiting.length === 0) return state;
      const cleared = waiting.map((session) => [session.sessionId, { ...session, authRequired: undefined }]);
      return { sessions: { ...state.sessions, ...Object.fromEntries(cleared) } };
    });
  const drainWhenIdle = (sessionId: string) => {
    if (store.getState().sessions[sessionId]?.streamPhase === 'idle') maybeStartQueueDrain(store, sessionId);
  };

  return {
    restartQueueDrain: (sessionId) => {
      clearAuthPrompts((id) => id === sessionId);
      drainWhenIdle(sessionId);
    },
    authLoginSucceeded: () => {
      clearAuthPrompts();
      // Other queues continue to wait, for example because the user has stopped a turn.
      for (const { sessionId, isQueueDueAfterSignIn } of Object.values(store.getState().sessions))
        if (isQueueDueAfterSignIn) drainWhenIdle(sessionId);
    },
    authReReadAuthenticated: () => clearAuthPrompts(),
  } satisfies Partial<SessionStoreActions>;
}

/**
 * Sends the first queued prompt, unless another one is being sent, the user is editing this one, a compaction started
 * by the user is running, or the session continues in the terminal.
 */
export function maybeStartQueueDrain(store: StoreAccess, sessionId: string): void {
  const session = store.getState().sessions[sessionId];
  if (!session?.isQueueKnown) return change(store, sessionId, { isDrainDue: true });
  const [head, ...rest] = session.queuedMessages;
  if (!head || isDraining(sessionId)) return;
  if (session.turnActivity?.compaction?.reason === 'manual') return;
  const meta = findSessionByAnyId(sessionId);
  if (meta && isInTerminal(meta)) return;
  // If the composer has been emptied, no prompt is being edited any more.
  const queueEditIndex = hasDraft(session) ? session.queueEditIndex : undefined;
  if (queueEditIndex !== undefined && queueEditIndex <= 0) return;

  const token = openDrainWindow(sessionId, head);
  change(store, sessionId, {
    queuedMessages: rest,
    queueEditIndex: queueEditIndex && queueEditIndex - 1,
    streamPhase: 'streaming',
    turnStartIndex: session.timeline.length,
    ratableMessageId: undefined,
  });

  void drainSend(store, sessionId, head, token).then((result) => {
    // The send returns after its turn, when the next prompt may already be on its way.
    if (holdsDrainWindow(sessionId, token)) closeDrainWindow(sessionId);
    if (result === 'dropped') maybeStartQueueDrain(store, sessionId);
  });
}

const change = (store: StoreAccess, sessionId: string, changes: Partial<SessionViewState>): void =>
  updateKnownSession(store, sessionId, (session) => ({ ...session, ...changes }));

/** Never rejects: a prompt that could not be sent returns to the front of the queue until the next attempt. */
async function drainSend(
  store: StoreAccess,
  sessionId: string,
  message: QueuedMessage,
  token: symbol,
): Promise<'delivered' | 'dropped' | 'requeued'> {
  const { id, prompt, attachments, modelId, permissionMode } = message;
  const { dropUndeliverableMessage, recoverBouncedDraft, restoreQueuedMessage, addUserMessage, scope } =
    store.getState();
  const config = useSessionConfigStore.getState();
  const selected = config.modelTurnBySession[sessionId]?.selectedPair;
  const pair: ModelTurnPair = selected?.modelId === modelId ? selected : { modelId, thinkingLevel: null };
  const bubbleId = addUserMessage(sessionId, prompt, { attachments });
  config.noteModelTurnSubmitted(sessionId, pair);
  let outcome: SendOutcome | undefined;

  const withdraw = () => {
    config.discardModelTurnSubmission(sessionId, pair);
    dropUndeliverableMessage(sessionId, bubbleId);
    // Once a turn has begun, its own events determine the phase.
    if (holdsDrainWindow(sessionId, token))
      change(store, sessionId, { streamPhase: 'idle', streamStartedAt: undefined });
  };
  const requeueHead = () => {
    withdraw();
    restoreQueuedMessage(sessionId, message, 0, true);
    return 'requeued' as const;
  };

  try {
    const context = { scope, permissionMode, modelId, isQueued: true, cwd: '' };
    outcome = await ipc.send(buildMessageInput(id, prompt, attachments), context, sessionId);
    switch (outcome) {
      case 'delivered':
        return 'delivered';
      case 'refused':
        throw new Error(`queueDrain: send rejected by host for session ${sessionId}`);
      case 'aborted':
        return requeueHead();
      case 'unsendable':
        // Sending it again would fail again, so the user has to change it.
        withdraw();
        recoverBouncedDraft(sessionId, { prompt, attachments });
        forgetSubmitted(sessionId, id);
        return 'dropped';
    }
  } catch (error) {
    if (outcome === undefined && !holdsDrainWindow(sessionId, token)) {
      // The turn had already begun, so sending the prompt again would run it twice.
      console.error(`[queueDrain] no answer to the send of session ${sessionId}:`, loggableError(error));
      change(store, sessionId, { awaitingResponse: false });
      return 'delivered';
    }
    console.error(`[queueDrain] drained send failed for ${sessionId}; requeuing at head:`, loggableError(error));
    return requeueHead();
  }
}

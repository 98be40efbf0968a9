// Runs one prompt: collects what the agent streams until the turn has ended, stores the messages, and reports the end.
import type { ContentBlock } from '@agentclientprotocol/sdk';
import { createLogger } from '@/main/core/logging';
import { isAppQuitting } from '@/main/core/quitting';
import { isRemoteSessionStateError } from '@/main/core/remoteSessionErrors';
import {
  extractPromptErrorDiagnostics,
  extractTurnErrorData,
  isAuthRequiredError,
  STILL_WORKING,
} from '@/main/sessionProvider/turnErrors';
import type { AcpRequestHandler, StreamCallbacks } from '@/main/sessionProvider/types';
import { isRemoteSession } from '@/shared/types/session';
import type { TurnError } from '@/shared/types/turnError';
import type { MessageSenderDeps, SendFlowHost } from './collaborators';
import type { PendingSend } from './pendingSends';
import { commitPendingSegments, endTextSegment, persistStreamContext, takePromptBack } from './sessionCommits';
import type { StreamContext } from './streamContext';
import { readStream, type StreamReader, type StreamStore } from './streamReader';

const log = createLogger('messageSender.sendFlow.streaming');

const CUT_OFF: TurnError = {
  kind: 'bad_request',
  text: 'The agent reached its limit before it had finished. Send “continue” to let it go on.',
};

/** Resolves when the turn has ended, its messages are stored and the page has been notified. Never fails. */
export async function runAgentStream(
  host: SendFlowHost,
  pending: PendingSend,
  context: StreamContext,
  contentBlocks: ContentBlock[],
  requestHandler: AcpRequestHandler,
): Promise<void> {
  const { deps } = host;
  const { id: sessionId, acpSessionId } = context;
  const stream = readStream({ ...host, ...deps }, { sessionId, acpSessionId }, turnStore(host, pending, context));
  try {
    await deps.acpHandler.sendMessage(
      acpSessionId,
      contentBlocks,
      buildStreamCallbacks(host, pending, context, stream),
      requestHandler,
    );
  } catch (error) {
    reportFailedCall(deps, pending, context, error);
  }
  stream.end();
  await finishTurn(host, pending, context);
}

const hasOutput = ({ streamingText, pendingSegments, snap }: StreamContext): boolean =>
  streamingText !== '' || pendingSegments.length > 0 || snap.messages.some(({ role }) => role === 'assistant');

/**
 * Stores the failure with the turn. An agent that has crashed doesn't write it to its log, so half a reply would look
 * like a complete one. If the turn is cut off because the application exits, it hasn't failed.
 */
function recordFailure({ snap }: StreamContext, { text, kind, retryAtMs }: TurnError): void {
  if (!isAppQuitting()) snap.turnError = { text, kind, retryAtMs, occurredAt: new Date().toISOString() };
}

function reportFailedCall(
  { pageMessenger }: MessageSenderDeps,
  pending: PendingSend,
  context: StreamContext,
  error: unknown,
): void {
  pending.hasFailed = true;
  if (!hasOutput(context)) context.undelivered = true;
  log.error({ sessionId: context.id, ...extractPromptErrorDiagnostics(error) }, 'send: unhandled error', error);
  if (isAuthRequiredError(error)) pageMessenger.post({ type: 'authRequired', sessionId: context.id });
  const turnError = extractTurnErrorData(error);
  if (!isRemoteSessionStateError(error)) recordFailure(context, turnError);
  pageMessenger.error(context.id, turnError);
}

async function finishTurn(
  { deps, agentRuns, steers }: SendFlowHost,
  pending: PendingSend,
  context: StreamContext,
): Promise<void> {
  const { acpHandler, sessionStore, pageMessenger, sessionStatusPolicy, onTurnSettled } = deps;
  const { id, snap, stopReason } = context;
  const { signal } = pending.abort;
  const endedWell = !pending.hasFailed && !signal.aborted && stopReason === 'end_turn';
  commitPendingSegments(context, endedWell ? 'completed' : 'interrupted');
  // On exit the prompt stays in the conversation, even if the agent never answers it.
  if (context.undelivered && pending.prompt && !isAppQuitting()) await takePromptBack(sessionStore, pending, context);
  else await persistStreamContext(sessionStore, context);
  pending.endTurn();
  // The page removes the requests of a stopped turn. If the turn ends before the stop takes effect, they are still open.
  if (signal.aborted) acpHandler.cancelRequests(context.acpSessionId);
  // A remote turn continues if only its connection is lost. Such a failure isn't stored.
  if (!pending.hasFailed || snap.turnError) steers.turnEnded(id);
  // A forced restart counts as a stop too: the agent that could have ended its open tool calls is gone.
  const wasInterrupted =
    stopReason === 'cancelled' && acpHandler.getSessionState(id)?.acpSessionId !== context.acpSessionId;
  // A restart that waited for this turn must happen before the page can send the next prompt.
  await acpHandler.restartGate.maybeFirePendingRestart();

  // There must be no `await` from here until the send returns, because the page answers `agentDone` with the next
  // queued prompt. During exit the page must not do so (`aborted`): that prompt would leave the queue and never run.
  const aborted = signal.aborted || wasInterrupted || isAppQuitting();
  const isWorking = agentRuns.isStreaming(id);
  // After a failure, the page already shows the end of the turn. If it shows an unprompted turn by now, this event would
  // make it send the next queued prompt before the failed one has returned to the queue.
  if (!pending.hasFailed || !isWorking) pageMessenger.post({ type: 'agentDone', sessionId: id, aborted, stopReason });
  // If the agent has already begun an unprompted turn, the page must know that the session is still working. That turn
  // ends with its own `agentDone`.
  if (isWorking) {
    pageMessenger.post({ type: 'streamStart', sessionId: id });
    // This has removed the error that said why the prompt is back in the composer.
    if (context.undelivered) pageMessenger.post({ type: 'notify', level: 'info', message: STILL_WORKING });
  }
  if (pending.hasFailed) void sessionStatusPolicy.turnErrored(id);
  else if (aborted) void sessionStatusPolicy.turnAborted(id);
  else void sessionStatusPolicy.turnCompleted(id);
  // A scheduled run also counts as failed if its turn was cancelled or cut off, because nobody was watching it.
  if (snap.scheduledRun) onTurnSettled?.(id, endedWell && !aborted ? 'succeeded' : 'failed');
  log.info({ sessionId: id, acpSessionId: context.acpSessionId, stopReason }, 'send: agent turn finished');
}

/** Collects the turn's text and tool calls until they are stored. */
const turnStore = ({ deps }: SendFlowHost, pending: PendingSend, context: StreamContext): StreamStore => ({
  addText(text, messageId, attribution) {
    // Keep two consecutive messages separate.
    if (messageId !== context.activeMessageId) {
      endTextSegment(context);
      context.activeAttribution = undefined;
    }
    context.streamingText += text;
    context.activeMessageId = messageId;
    context.activeAttribution ??= attribution;
  },
  addWork(work) {
    endTextSegment(context);
    context.pendingSegments.push(work);
  },
  modelChanges() {
    // A turn that has ended may still stream, but must not write: its messages may already be followed by a newer
    // prompt.
    if (!pending.turn) return;
    commitPendingSegments(context);
    void persistStreamContext(deps.sessionStore, context);
  },
});

function buildStreamCallbacks(
  { deps, agentRuns }: SendFlowHost,
  pending: PendingSend,
  context: StreamContext,
  stream: StreamReader,
): StreamCallbacks {
  const { pageMessenger } = deps;
  const sessionId = context.id;
  return {
    ...stream.callbacks,
    onDone(stopReason) {
      context.stopReason = stopReason;
      context.undelivered = false;
      stream.end();
      // The turn hasn't failed, but half the work must not look finished. After an error, queued prompts wait.
      if (stopReason === 'max_tokens' || stopReason === 'max_turn_requests') {
        recordFailure(context, CUT_OFF);
        pageMessenger.error(sessionId, CUT_OFF);
      }
      pageMessenger.post({ type: 'streamEnd', sessionId });
    },
    onError(text: string, detail?: string, turnError: TurnError = { text, detail }) {
      pending.hasFailed = true;
      // If a session is only disconnected from its remote workspace, the agent there keeps the prompt and continues.
      const isLinkLost = turnError.kind === 'transport_failure' || turnError.kind === 'remote_taken_over';
      const continuesRemotely = isLinkLost && isRemoteSession(context.snap);
      // What a busy agent has streamed since belongs to its other work.
      const isBusy = turnError.text === STILL_WORKING;
      if ((isBusy || !hasOutput(context)) && !continuesRemotely) context.undelivered = true;
      if (!continuesRemotely) recordFailure(context, turnError);
      stream.end();
      log.error({ sessionId, turnErrorKind: turnError.kind }, 'send: agent error');
      pageMessenger.error(sessionId, turnError);
      // The user must be able to see that other work, and to stop it. Queued prompts wait for its end.
      if (isBusy && !pending.abort.signal.aborted) agentRuns.adopt(sessionId, context.acpSessionId);
    },
    onAuthRequired() {
      log.warn({ sessionId }, 'send: authRequired');
      pageMessenger.post({ type: 'authRequired', sessionId });
    },
  };
}

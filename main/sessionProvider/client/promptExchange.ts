// Sends one prompt and follows its turn to the end. The end is reported exactly once, through the prompt's callbacks.
// Errors are reported there too and never thrown.
import type { ContentBlock, PromptRequest, PromptResponse } from '@agentclientprotocol/sdk';
import { errorMessage } from '@/main/core/errors';
import { createLogger } from '@/main/core/logging';
import { isConnectionClosedMessage } from '@/shared/acp/connectionClosed';
import {
  extractPromptErrorDiagnostics,
  extractTurnErrorData,
  isAgentBusyError,
  isAuthRequiredError,
} from '../turnErrors';
import type { StreamCallbacks } from '../types';
import { isStreaming, withActivity } from './streamActivity';
import type { StreamCallbackRouter } from './streamRouter';
import { LATE_UPDATES_MS, TurnCompleteTracker } from './turnCompleteTracker';

const log = createLogger('acp');

export interface SendFlowDeps {
  streamRouter: StreamCallbackRouter;
  trackersBySession: Map<string, TurnCompleteTracker>;
}

export interface SendFlowParams {
  sessionId: string;
  contentBlocks: ContentBlock[];
  callbacks: StreamCallbacks;
}

export async function runSendMessageFlow(
  { streamRouter, trackersBySession }: SendFlowDeps,
  connection: { prompt(params: PromptRequest): Promise<PromptResponse>; signal?: AbortSignal },
  { sessionId, contentBlocks, callbacks }: SendFlowParams,
): Promise<void> {
  const startedAt = Date.now();
  const elapsed = () => Date.now() - startedAt;
  log.info(`sendMessage start (${countChars(contentBlocks)} chars, ${contentBlocks.length} blocks)`);

  // If nobody receives the agent's work, the turn ends with the response.
  const tracker = isStreaming(callbacks) ? new TurnCompleteTracker() : undefined;
  const turn = tracker ? withActivity(callbacks, tracker.markUpdatesActive) : callbacks;
  streamRouter.promotePromptBag(sessionId, turn);
  if (tracker) trackersBySession.set(sessionId, tracker);
  const forgetTracker = () => {
    // A later prompt may have stored its own tracker here.
    if (tracker && trackersBySession.get(sessionId) === tracker) trackersBySession.delete(sessionId);
  };

  try {
    const answer = connection.prompt({ sessionId, prompt: contentBlocks });
    const { stopReason } = await (tracker ? Promise.race([answer, tracker.ended]) : answer);

    if (stopReason === 'cancelled' || stopReason === 'refusal') {
      tracker?.dispose();
      log.info(`sendMessage done (${elapsed()}ms, stopReason=${stopReason})`);
      forgetTracker();
      if (stopReason === 'refusal') callbacks.onError?.('Agent refused the request');
      callbacks.onDone?.(stopReason);
      return;
    }

    let grace = '';
    if (tracker) {
      const answeredAt = Date.now();
      tracker.markResponseReceived();
      await tracker.waitForCompletion();
      grace = `, grace=${Date.now() - answeredAt}ms`;
    }
    log.info(`sendMessage done (${elapsed()}ms, stopReason=${stopReason}${grace})`);
    forgetTracker();

    if (tracker && !tracker.wasDisposed && !streamRouter.hasActiveRouting(sessionId)) {
      callbacks.onError?.('Connection lost');
      return;
    }
    if (!tracker?.wasDisposed) streamRouter.completePromptBag(sessionId);
    callbacks.onDone?.(stopReason);
  } catch (error) {
    // A restart cancels the turn and stops the agent immediately, usually before it has answered.
    if (tracker?.wasDisposed && (connection.signal?.aborted || isConnectionClosedMessage(errorMessage(error)))) {
      log.info(`sendMessage done (${elapsed()}ms, cancelled and closed)`);
      forgetTracker();
      callbacks.onDone?.('cancelled');
      return;
    }
    tracker?.dispose();
    const durationMs = elapsed();
    const diagnostics = extractPromptErrorDiagnostics(error);
    log.error({ acpSessionId: sessionId, durationMs, ...diagnostics }, `sendMessage error (${durationMs}ms)`);
    forgetTracker();
    // The agent is busy with other work, and what it streams belongs to that.
    if (isAgentBusyError(error)) streamRouter.completePromptBag(sessionId);
    reportFailure(callbacks, error);
  } finally {
    // Later updates belong to the session: an agent may continue by itself, and not every agent announces that.
    const endLateUpdates = () => {
      if (streamRouter.lookup(sessionId) === turn) streamRouter.completePromptBag(sessionId);
    };
    setTimeout(endLateUpdates, LATE_UPDATES_MS).unref();
  }
}

function reportFailure(callbacks: StreamCallbacks, error: unknown): void {
  const turnError = extractTurnErrorData(error);
  if (isAuthRequiredError(error)) {
    callbacks.onAuthRequired?.(turnError.text);
    callbacks.onError?.('Authentication required', turnError.text);
  } else {
    callbacks.onError?.(turnError.text, turnError.detail, turnError);
  }
}

function countChars(blocks: ContentBlock[]): number {
  return blocks.reduce((sum, block) => {
    if (block.type === 'text') return sum + block.text.length;
    return block.type === 'image' ? sum + block.data.length : sum;
  }, 0);
}

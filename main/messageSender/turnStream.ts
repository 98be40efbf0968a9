// Runs one prompt: what the agent streams goes to the page at once and is kept until the turn has ended, then the
// messages are stored and the end is told. The cost of a token does not depend on the length of the reply.
import type { ContentBlock } from '@agentclientprotocol/sdk';
import { createLogger } from '@/main/core/logging';
import { isAppQuitting } from '@/main/core/quitting';
import { isRemoteSessionStateError } from '@/main/core/remoteSessionErrors';
import {
  extractPromptErrorDiagnostics,
  extractTurnErrorData,
  isAuthRequiredError,
} from '@/main/sessionProvider/turnErrors';
import type { AcpRequestHandler, StreamCallbacks, ToolCallParams } from '@/main/sessionProvider/types';
import { readModels } from '@/shared/acp/configOptions';
import { isTodoToolName } from '@/shared/tools/toolNames';
import { isRemoteSession } from '@/shared/types/session';
import type { TurnError } from '@/shared/types/turnError';
import type { MessageSenderDeps, SendFlowHost } from './collaborators';
import {
  commitPendingSegments,
  endTextSegment,
  persistRunningTurn,
  persistStreamContext,
  takePromptBack,
} from './sessionCommits';
import type { StreamContext, ToolSegment } from './streamContext';
import { announcement, isSettled, toolStatus } from './toolCallEvents';

const log = createLogger('messageSender.sendFlow.streaming');
const modelLog = createLogger('messageSender.modeling');

/** The turn's own notes; nobody else needs them. */
interface TurnProgress {
  failed: boolean;
  stopReason?: string;
  thought?: { segment: ToolSegment; startedAt: number };
  /** When each running tool call began. */
  toolStarts: Map<string, number>;
}

/** Completes when the turn has ended, its messages are stored and the page knows. Never fails. */
export async function runAgentStream(
  host: SendFlowHost,
  context: StreamContext,
  contentBlocks: ContentBlock[],
  requestHandler: AcpRequestHandler,
): Promise<void> {
  const { deps } = host;
  const progress: TurnProgress = { failed: false, toolStarts: new Map() };
  try {
    await deps.acpHandler.sendMessage(
      context.acpSessionId,
      contentBlocks,
      buildStreamCallbacks(host, context, progress),
      requestHandler,
    );
  } catch (error) {
    reportFailedCall(deps, context, progress, error);
  }
  await finishTurn(host, context, progress);
}

const hasOutput = ({ streamingText, pendingSegments, snap }: StreamContext): boolean =>
  streamingText !== '' || pendingSegments.length > 0 || snap.messages.some(({ role }) => role === 'assistant');

/**
 * Stored with the turn: an agent that has died writes no failure into its log, and half a reply would pass for a whole
 * one. What the quit of the application cuts off is no failure.
 */
function noteFailure({ snap }: StreamContext, { text, kind, retryAtMs }: TurnError): void {
  if (!isAppQuitting()) snap.turnError = { text, kind, retryAtMs, occurredAt: new Date().toISOString() };
}

function reportFailedCall(
  { webviewMessenger }: MessageSenderDeps,
  context: StreamContext,
  progress: TurnProgress,
  error: unknown,
): void {
  progress.failed = true;
  // Without its link a prompt waits in the conversation: the session goes on when the workspace is back.
  if (!hasOutput(context) && !isRemoteSessionStateError(error)) context.undelivered = true;
  log.error({ sessionId: context.id, ...extractPromptErrorDiagnostics(error) }, 'send: unhandled error', error);
  if (isAuthRequiredError(error)) {
    context.authRequired = true;
    webviewMessenger.authRequired(context.id);
  }
  const turnError = extractTurnErrorData(error);
  if (!isRemoteSessionStateError(error)) noteFailure(context, turnError);
  webviewMessenger.error(context.id, turnError);
}

async function finishTurn(
  host: SendFlowHost,
  context: StreamContext,
  { failed, stopReason }: TurnProgress,
): Promise<void> {
  const { deps, streamContexts, pendingSends } = host;
  const { acpHandler, sessionManager, webviewMessenger, sessionStatusPolicy, onTurnSettled } = deps;
  const { id, snap, baselineMessageCount, abortSignal } = context;
  const pending = pendingSends.get(id);
  commitPendingSegments(context, true);
  const returnsToComposer =
    (context.authRequired || context.undelivered) && !pending?.isComposerGone && !isAppQuitting();
  if (returnsToComposer) await takePromptBack(sessionManager, snap, baselineMessageCount);
  // Only a quit leaves steers in the record: otherwise the composer gets them back, or the agent still takes them up.
  else await persistStreamContext(sessionManager, isAppQuitting() ? context : { ...context, steerPrompts: [] });
  streamContexts.delete(id);
  // A harness that is gone takes up no more steers, nor does it tell; a stop may not have come to handing them back.
  const isHarnessGone = acpHandler.getSessionState(id)?.acpSessionId !== context.acpSessionId;
  if ((isHarnessGone || abortSignal.aborted) && context.steerPrompts.length > 0) {
    webviewMessenger.steerQueueDropped(
      id,
      context.steerPrompts.splice(0).map(({ text }) => text),
    );
  }
  // A restart that waited for this turn happens before the page may send the next prompt.
  await acpHandler.maybeFirePendingRestart().catch((error: unknown) => log.error('deferred restart failed', error));

  // A forced restart is a stop too, and its harness is not there to end the calls that it had begun.
  const wasCutOff = isHarnessGone && stopReason === 'cancelled';
  // From here to the return of the send nothing may wait: the page answers with the next queued prompt.
  // While the application quits it must not: that prompt would leave the queue and never run.
  const aborted = abortSignal.aborted || pending?.abort.signal.aborted === true || wasCutOff || isAppQuitting();
  webviewMessenger.agentDone(id, aborted, stopReason);
  // The agent has gone on by itself before the turn was over; that run ends with an `agentDone` of its own.
  if (host.isAgentRunActive(id)) webviewMessenger.streamStart(id);
  if (failed) void sessionStatusPolicy.turnErrored(id);
  else if (aborted) void sessionStatusPolicy.turnAborted(id);
  else void sessionStatusPolicy.turnCompleted(id);
  // For a run that nobody watches, a turn that was cancelled from anywhere is no success.
  const isIncomplete = failed || aborted || stopReason === 'cancelled';
  if (snap.scheduledRun) onTurnSettled?.(id, isIncomplete ? 'failed' : 'succeeded');
  log.info({ sessionId: id, acpSessionId: context.acpSessionId, stopReason }, 'send: agent turn finished');
}

function buildStreamCallbacks(host: SendFlowHost, context: StreamContext, progress: TurnProgress): StreamCallbacks {
  const { deps } = host;
  const { acpHandler, webviewMessenger, sessionStatusPolicy } = deps;
  const sessionId = context.id;
  /** Calls that got no segment; their updates get none either. */
  const unshownCalls = new Set<string>();

  function finalizeThink(): void {
    const { thought } = progress;
    if (!thought) return;
    progress.thought = undefined;
    const { segment, startedAt } = thought;
    segment.endedAt = Date.now();
    segment.durationMs = segment.endedAt - startedAt;
    webviewMessenger.thinkDone(sessionId, segment.id, segment.durationMs);
  }

  const findTool = (toolCallId: string): ToolSegment | undefined =>
    context.pendingSegments.findLast(
      (segment): segment is ToolSegment => segment.type === 'tool' && segment.id === toolCallId,
    );

  /** Nothing for calls that are no work of the agent: a change of its model, and thoughts, which stream by themselves. */
  function startToolCall(id: string, params: ToolCallParams): ToolSegment | undefined {
    finalizeThink();
    endTextSegment(context);
    const { name = 'other', args = {}, locations, content, subagentSessionId } = params;
    if (name === 'set_model' && typeof args.model === 'string') {
      handleAgentModelChange(host, context, args.model);
      unshownCalls.add(id);
      return undefined;
    }
    if (name === 'think') {
      unshownCalls.add(id);
      return undefined;
    }
    const segment: ToolSegment = { type: 'tool', id, name, args, locations, result: content, subagentSessionId };
    context.pendingSegments.push(segment);
    webviewMessenger.toolCall(sessionId, { ...announcement(params), toolCallId: id, name, args });
    progress.toolStarts.set(id, Date.now());
    return segment;
  }

  function applyToolCallUpdate(segment: ToolSegment, update: ToolCallParams): void {
    const { id } = segment;
    const { name, args, locations, content, diffs, subagentSessionId, status } = update;
    if (name !== undefined) segment.name = name;
    if (args !== undefined) segment.args = args;
    if (locations !== undefined) segment.locations = locations;
    if (content !== undefined) segment.result = content;
    if (diffs?.length) segment.diffs = diffs;
    if (subagentSessionId) segment.subagentSessionId = subagentSessionId;
    if (!isSettled(status)) {
      webviewMessenger.toolCallUpdate(sessionId, { ...update, toolCallId: id, status: toolStatus(status) });
      return;
    }
    const startedAt = progress.toolStarts.get(id);
    progress.toolStarts.delete(id);
    segment.endedAt = Date.now();
    segment.durationMs = startedAt === undefined ? undefined : segment.endedAt - startedAt;
    segment.success = status === 'completed';
    webviewMessenger.toolCallResult(sessionId, {
      toolCallId: id,
      subagentSessionId,
      name: segment.name,
      content,
      success: segment.success,
      durationMs: segment.durationMs,
      diffs: segment.diffs,
    });
    if (segment.success && isTodoToolName(segment.name)) {
      acpHandler.ingestTodoToolCall(context.acpSessionId, segment.name, update.rawOutput);
    }
  }

  return {
    onUserToken(text) {
      const waiting = context.steerPrompts.length;
      host.steerEchoes.echoed(sessionId, text);
      if (context.steerPrompts.length < waiting) void persistRunningTurn(deps.sessionManager, context);
      webviewMessenger.steerAcknowledged(sessionId, text);
    },
    onToken(text, messageId, attribution) {
      finalizeThink();
      // Two messages in a row stay two.
      if (messageId !== context.activeMessageId) endTextSegment(context);
      context.streamingText += text;
      context.activeMessageId = messageId;
      webviewMessenger.streamToken(sessionId, messageId, text, attribution);
    },
    onArtifact: (artifact, messageId) => webviewMessenger.artifact(sessionId, artifact, messageId),
    onThinkToken(text, messageId) {
      if (!progress.thought) {
        endTextSegment(context);
        let segment = findTool(messageId);
        if (!segment) {
          segment = { type: 'tool', id: messageId, name: 'think', args: {}, result: '', success: true };
          context.pendingSegments.push(segment);
        }
        progress.thought = { segment, startedAt: Date.now() };
      }
      const { segment } = progress.thought;
      segment.result = (segment.result ?? '') + text;
      webviewMessenger.thinkToken(sessionId, segment.id, text);
    },
    onToolCall(id, params) {
      const segment = startToolCall(id, params);
      if (!segment) return;
      void sessionStatusPolicy.backgroundTaskUpdated(sessionId, id, params.status, params.handoff);
      if (isSettled(params.status)) {
        applyToolCallUpdate(segment, params);
      } else if (params.diffs?.length) {
        segment.diffs = params.diffs;
        const { content, name, args, locations, subagentSessionId, diffs } = params;
        const status = toolStatus(params.status);
        webviewMessenger.toolCallUpdate(sessionId, {
          toolCallId: id,
          content,
          name,
          args,
          locations,
          subagentSessionId,
          status,
          diffs,
        });
      }
    },
    onToolCallUpdate(id, update) {
      const segment = findTool(id) ?? (unshownCalls.has(id) ? undefined : startToolCall(id, update));
      if (!segment) return;
      void sessionStatusPolicy.backgroundTaskUpdated(sessionId, id, update.status, update.handoff);
      applyToolCallUpdate(segment, update);
    },
    onDone(stopReason) {
      progress.stopReason = stopReason;
      context.undelivered = false;
      finalizeThink();
      webviewMessenger.streamEnd(sessionId);
    },
    onError(text: string, detail?: string, turnError?: TurnError) {
      progress.failed = true;
      // An agent in a workspace has the prompt, and goes on when only the link to it is lost.
      const isLinkLost = turnError?.kind === 'transport_failure' || turnError?.kind === 'remote_taken_over';
      const goesOn = isLinkLost && isRemoteSession(context.snap);
      if (!hasOutput(context) && !goesOn) context.undelivered = true;
      if (turnError && !goesOn) noteFailure(context, turnError);
      finalizeThink();
      log.error({ sessionId, turnErrorKind: turnError?.kind }, 'send: agent error');
      if (turnError) webviewMessenger.error(sessionId, turnError);
      else webviewMessenger.error(sessionId, text, detail);
    },
    onAuthRequired() {
      log.warn({ sessionId }, 'send: authRequired');
      context.authRequired = true;
      webviewMessenger.authRequired(sessionId);
    },
  };
}

/** The agent has switched its own model: the session keeps it, and the harness need not be told. */
function handleAgentModelChange({ deps, streamContexts }: SendFlowHost, context: StreamContext, modelId: string): void {
  const { sessionManager, webviewMessenger } = deps;
  const { id: sessionId, sessionState } = context;
  if (sessionState.modelId === modelId) {
    modelLog.warn({ sessionId, modelId }, 'the agent switched to the model that it has already');
    return;
  }
  if (!readModels(sessionState.configOptions)?.some((model) => model.modelId === modelId)) {
    modelLog.warn({ sessionId, modelId }, 'ignored: the agent switched to a model that its session does not offer');
    return;
  }
  sessionState.modelId = modelId;
  // In this order, so that the model's place in the conversation lies behind what came before the switch. A turn that
  // has ended may still speak, but must not write: a newer prompt may stand behind its messages.
  if (streamContexts.get(sessionId) === context) {
    commitPendingSegments(context);
    void persistStreamContext(sessionManager, context);
  }
  sessionManager
    .persistModel(sessionId, modelId)
    .catch((error: unknown) => modelLog.error({ sessionId }, 'the model could not be stored', error));
  webviewMessenger.modelChanged(sessionId, modelId);
}

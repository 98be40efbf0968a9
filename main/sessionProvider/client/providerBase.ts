// The common part of the clients for local and remote agents: the agent's open requests, the routing of each session's
// stream, and the agent's own operations on an open session.
import type { AgentCapabilities, SessionConfigOption, SetSessionConfigOptionResponse } from '@agentclientprotocol/sdk';
import type { z } from 'zod';
import { errorMessage, InvalidResultError } from '@/main/core/errors';
import { createLogger } from '@/main/core/logging';
import { withDeadline } from '@/main/core/withDeadline';
import { isModelThinkingSupported } from '@/shared/acp/capabilities';
import { readVendorNotification } from '@/shared/acp/notifications';
import {
  compactAbortResultSchema,
  compactResultSchema,
  modelThinkingResultSchema,
  steerResultSchema,
  submitFeedbackResultSchema,
  type CompactAbortResult,
  type CompactResult,
  type SteerResult,
  type SubmitFeedbackResult,
} from '@/shared/acp/results';
import * as vendor from '@/shared/acp/vendor';
import type {
  AcpConnection,
  AcpRequestHandler,
  ElicitationReply,
  JsonRecord,
  MemoryStatus,
  ModelThinkingResult,
  PendingElicitation,
  SessionCallbacks,
  SetConfigOptionParams,
  StreamCallbacks,
  SubagentContext,
} from '../types';
import { Compactions } from './compactions';
import {
  cancelAllSessionTreeRequests,
  cancelElicitations,
  parentOf,
  rejectElicitations,
  takeElicitation,
  type AcpClientDeps,
} from './pendingRequests';
import { runSendMessageFlow, type SendFlowParams } from './promptExchange';
import { dropHeldUpdates, ingestTodoCall } from './sessionUpdates';
import { StreamCallbackRouter } from './streamRouter';
import { SubagentRegistry } from './subagentRegistry';
import { SubagentRequestLifecycle } from './subagentReplay';
import { LATE_UPDATES_MS, type TurnCompleteTracker } from './turnCompleteTracker';

const log = createLogger('acp');

const COMPACTION_ABORT_TIMEOUT_MS = 10_000;
/** An agent may have to end a tool first. If it never answered, its chat would stay blocked without this timeout. */
const CANCEL_TIMEOUT_MS = 30_000;

export const MEMORY_UNSUPPORTED_STATUS: MemoryStatus = {
  supported: false,
  canToggle: false,
  featureEnabled: false,
  sessionOverride: null,
  sessionActive: false,
  stores: [],
};

export abstract class ProviderBase {
  /** The state that the handlers of the agent's requests and notifications use. It outlives each connection. */
  protected readonly deps: AcpClientDeps;
  protected readonly trackersBySession = new Map<string, TurnCompleteTracker>();
  /** When each session's latest unprompted turn was stopped. Such turns have no tracker. */
  protected readonly runsStoppedAt = new Map<string, number>();
  protected readonly compactions = new Compactions({
    reportEnd: (sessionId, outcome) =>
      this.deps.callbacks.onExtNotification(sessionId, vendor.EXT_AGENT_ACTIVITY_NOTIFICATION, {
        sessionId,
        kind: 'compaction_end',
        ...outcome,
      }),
    isLinkLost: () => this.isLinkLost(),
  });

  /** `providerName` appears in the errors about invalid responses. */
  constructor(
    protected readonly providerName: string,
    callbacks: SessionCallbacks,
  ) {
    const subagents = new SubagentRegistry();
    this.deps = {
      callbacks: {
        ...callbacks,
        onConfigOptionUpdate: (sessionId, configOptions) =>
          callbacks.onConfigOptionUpdate(sessionId, configOptions, isModelThinkingSupported(this.agentCapabilities)),
        onExtNotification: (sessionId, method, params) => {
          const notification = readVendorNotification(method, params);
          if (notification?.method === vendor.EXT_AGENT_ACTIVITY_NOTIFICATION)
            this.compactions.reported(notification.params.sessionId, notification.params);
          if (method === vendor.EXT_BACKGROUND_RUN_START_NOTIFICATION) this.beginRun(sessionId);
          if (method === vendor.EXT_BACKGROUND_RUN_END_NOTIFICATION) this.runEnded(sessionId);
          callbacks.onExtNotification(sessionId, method, params);
        },
      },
      requestHandlersBySession: new Map(),
      streamRouter: new StreamCallbackRouter(),
      subagents,
      subagentReplay: new SubagentRequestLifecycle(subagents, callbacks),
      elicitationResolvers: new Map(),
      isStopped: (sessionId) => this.isStopped(sessionId),
    };
  }

  abstract get agentCapabilities(): AgentCapabilities | null;

  protected abstract readonly connection: AcpConnection | null;

  /** Throws if there is no connection; never creates one. */
  protected abstract requireConnection(): AcpConnection;

  get isRunning(): boolean {
    return this.connection !== null;
  }

  isStopped(sessionId: string): boolean {
    const tracker = this.trackersBySession.get(sessionId);
    if (tracker) return tracker.wasDisposed;
    return Date.now() - (this.runsStoppedAt.get(sessionId) ?? 0) < LATE_UPDATES_MS;
  }

  /** True if the connection was lost while the agent may still be running. */
  protected isLinkLost(): boolean {
    return false;
  }

  // ---- Sessions

  protected async runPrompt(connection: AcpConnection, params: SendFlowParams): Promise<void> {
    const { trackersBySession, deps } = this;
    this.runsStoppedAt.delete(params.sessionId);
    await runSendMessageFlow({ streamRouter: deps.streamRouter, trackersBySession }, connection, params);
    dropHeldUpdates(params.sessionId);
  }

  /**
   * Called when the agent starts to work by itself. If a cancelled or failed turn is still receiving the stream, the
   * session's own callbacks take over.
   */
  protected beginRun(sessionId: string): void {
    this.runsStoppedAt.delete(sessionId);
    if (!this.trackersBySession.has(sessionId)) this.deps.streamRouter.completePromptBag(sessionId);
  }

  /** Called when an unprompted turn has ended. */
  protected runEnded(sessionId: string): void {
    dropHeldUpdates(sessionId);
  }

  async cancel(sessionId: string): Promise<void> {
    const { connection } = this;
    if (!connection) {
      log.warn('cancel: no active connection');
      return;
    }
    log.info({ acpSessionId: sessionId }, 'cancel');
    const cancelled = connection.cancel({ sessionId });
    // Keep the entry: it tells the waiting turn that it was cancelled, rather than that its connection was lost.
    const tracker = this.trackersBySession.get(sessionId);
    if (!tracker) this.runsStoppedAt.set(sessionId, Date.now());
    tracker?.dispose();
    setTimeout(() => tracker?.close(), CANCEL_TIMEOUT_MS).unref();
    // Nobody can answer the questions of a stopped turn, and the agent may wait for an answer before it ends the turn.
    cancelElicitations(this.deps, sessionId);
    if (!this.deps.subagents.hasParentSession(sessionId)) this.deps.requestHandlersBySession.delete(sessionId);
    await cancelled.catch((error: unknown) => log.error('cancel error', error));
  }

  /** Returns undefined if there is no connection; rejects if the agent refuses the value. */
  async setSessionConfigOption(params: SetConfigOptionParams): Promise<SetSessionConfigOptionResponse | undefined> {
    return this.connection?.setSessionConfigOption(params);
  }

  /** Call this when the session is closed: fails its open requests and stops delivering its events. */
  detachSession(sessionId: string): void {
    const { subagents, streamRouter, requestHandlersBySession } = this.deps;
    this.trackersBySession.get(sessionId)?.close();
    this.trackersBySession.delete(sessionId);
    this.runsStoppedAt.delete(sessionId);
    streamRouter.drop(sessionId);
    dropHeldUpdates(sessionId);
    requestHandlersBySession.delete(sessionId);
    for (const id of [sessionId, ...subagents.childSessionIds(sessionId)]) this.releaseSessionRequests(id);
    subagents.clearParent(sessionId);
    this.compactions.forget(sessionId);
  }

  attachSessionStream(sessionId: string, callbacks: StreamCallbacks): void {
    this.deps.streamRouter.attachSessionOwned(sessionId, callbacks);
  }

  /** A session with subagents keeps its handler between turns, because they may still send requests. */
  setRequestHandler(sessionId: string, handler: AcpRequestHandler | null): void {
    if (handler) this.deps.requestHandlersBySession.set(sessionId, handler);
    else if (!this.deps.subagents.hasParentSession(sessionId)) this.deps.requestHandlersBySession.delete(sessionId);
  }

  getSubagentContext(childSessionId: string): SubagentContext | undefined {
    const parentSessionId = this.deps.subagents.getParentSessionId(childSessionId);
    if (parentSessionId === undefined) return undefined;
    const { cwd, title } = this.deps.subagents.getLatestUpdate(childSessionId) ?? {};
    return { parentSessionId, cwd, title };
  }

  nextSubagentReplayAttempt(parentSessionId: string): number {
    return this.deps.subagentReplay.nextAttempt(parentSessionId);
  }

  discardPendingSubagentReplay(parentSessionId: string, replayAttempt: number): void {
    this.deps.subagentReplay.discard(parentSessionId, replayAttempt);
  }

  ingestTodoToolCall(sessionId: string, toolName: string, rawOutput: unknown): void {
    ingestTodoCall((id, todos) => this.deps.callbacks.onTodosUpdate(id, todos), sessionId, toolName, rawOutput);
  }

  // ---- Requests from the agent

  /** The open questions whose turn hasn't ended. */
  protected get freshElicitations() {
    return [...this.deps.elicitationResolvers.values()].filter(({ stale }) => !stale);
  }

  getPendingElicitations(sessionId?: string): PendingElicitation[] {
    return [...this.deps.elicitationResolvers]
      .filter(([, { acpSessionId }]) => sessionId === undefined || parentOf(this.deps, acpSessionId) === sessionId)
      .map(([requestId, { params, stale }]) => ({ requestId, params, stale }));
  }

  resolveElicitation(requestId: string, reply: ElicitationReply): string | null {
    const waiting = takeElicitation(this.deps, requestId);
    waiting?.resolve(reply);
    return waiting?.acpSessionId ?? null;
  }

  releaseSessionRequests(sessionId: string): void {
    const count = rejectElicitations(this.deps, new Error(`session closed (${sessionId})`), sessionId);
    if (count > 0) log.warn(`released ${count} elicitation resolver(s) for session ${sessionId}`);
  }

  disconnectSubagents(): void {
    cancelAllSessionTreeRequests(this.deps);
    const { subagents, callbacks } = this.deps;
    for (const parent of subagents.parentSessionIds) callbacks.onSubagentDisconnected(parent);
  }

  // ---- The agent's own operations on an open session

  /** Returns the validated response. An error names the operation, the method and the first problem. */
  protected checkResult<T>(op: string, method: string, answer: unknown, schema: z.ZodType<T>): T {
    const parsed = schema.safeParse(answer);
    if (parsed.success) return parsed.data;
    const problem = parsed.error.issues[0]?.message ?? 'unexpected shape';
    throw new InvalidResultError(`[${this.providerName}] ${op}: invalid result from ${method} (${problem})`);
  }

  protected async extMethodResult<T>(op: string, method: string, params: JsonRecord, schema: z.ZodType<T>): Promise<T> {
    return this.checkResult(op, method, await this.requireConnection().extMethod(method, params), schema);
  }

  /** Only text can be sent. */
  steer(sessionId: string, prompt: string): Promise<SteerResult> {
    return this.extMethodResult('steer', vendor.EXT_STEERING_METHOD, { sessionId, prompt }, steerResultSchema);
  }

  /** Unlike `cancel`, this doesn't affect what the agent does afterwards. */
  forgetSteers(sessionId: string): void {
    this.connection?.cancel({ sessionId }).catch((error: unknown) => log.warn('could not drop the steers', error));
  }

  compact(sessionId: string, instructions?: string): Promise<CompactResult> {
    const params = { sessionId, ...(instructions && { instructions }) } satisfies vendor.CompactParams;
    return this.compactions.request(sessionId, () =>
      this.extMethodResult('compact', vendor.EXT_COMPACT_METHOD, params, compactResultSchema),
    );
  }

  /** Whatever the agent answers, the session can be used again afterwards. */
  async abortCompaction(sessionId: string): Promise<CompactAbortResult> {
    const method = vendor.EXT_COMPACT_ABORT_METHOD;
    const answer = this.extMethodResult('abortCompaction', method, { sessionId }, compactAbortResultSchema);
    const late = "The agent isn't responding. It may still be compacting the conversation.";
    try {
      return await withDeadline(COMPACTION_ABORT_TIMEOUT_MS, answer, late);
    } finally {
      this.compactions.end(sessionId, { aborted: true });
    }
  }

  endCompaction(sessionId: string): void {
    this.compactions.end(sessionId, {});
  }

  async submitFeedback(
    sessionId: string,
    sentiment: vendor.FeedbackParams['sentiment'],
    reason?: string,
  ): Promise<SubmitFeedbackResult> {
    const params = { sessionId, sentiment, ...(reason && { reason }) } satisfies vendor.FeedbackParams;
    const method = vendor.EXT_FEEDBACK_METHOD;
    try {
      return await this.extMethodResult('submitFeedback', method, params, submitFeedbackResultSchema);
    } catch (error) {
      // Keep only the message: the rest of the error doesn't help the user who rated an answer.
      throw new Error(errorMessage(error));
    }
  }

  async setSessionTitle(sessionId: string, title: string): Promise<void> {
    const params = { sessionId, title } satisfies vendor.SetSessionTitleParams;
    await this.requireConnection().extMethod(vendor.EXT_SET_SESSION_TITLE_METHOD, params);
  }

  readModelThinking(sessionId: string): Promise<ModelThinkingResult | undefined> {
    return this.modelThinking('readModelThinking', vendor.EXT_GET_MODEL_THINKING_METHOD, { sessionId });
  }

  setModelThinking(sessionId: string, modelId: string, value: string): Promise<ModelThinkingResult | undefined> {
    const params = { sessionId, modelId, value } satisfies vendor.SetModelThinkingParams;
    return this.modelThinking('setModelThinking', vendor.EXT_SET_MODEL_THINKING_METHOD, params);
  }

  private async modelThinking(
    op: string,
    method: string,
    params: JsonRecord,
  ): Promise<ModelThinkingResult | undefined> {
    if (!isModelThinkingSupported(this.agentCapabilities)) return undefined;
    const { configOptions } = await this.extMethodResult(op, method, params, modelThinkingResultSchema);
    return { configOptions: configOptions as SessionConfigOption[] };
  }
}

// The client of one local harness: opens sessions and runs prompts in them, holds what the harness waits for, and turns
// a lost connection into answers for everybody who waits.
import type {
  AgentCapabilities,
  AuthMethod,
  ContentBlock,
  Implementation,
  LoadSessionResponse,
  NewSessionResponse,
  SetSessionConfigOptionResponse,
} from '@agentclientprotocol/sdk';
import { AuthAbortedError, AuthInProgressError } from '@/main/core/errors';
import { createLogger } from '@/main/core/logging';
import { isModelThinkingSupported } from '@/shared/acp/capabilities';
import { AUTH_METHOD_AGENT } from '@/shared/acp/vendor';
import type {
  AcpRequestHandler,
  ElicitationReply,
  HarnessConfig,
  HarnessProcessInfo,
  LocalProviderOptions,
  LocalSessionProvider,
  OpenSessionOptions,
  PendingElicitation,
  SessionCallbacks,
  SetConfigOptionParams,
  StreamCallbacks,
  SubagentContext,
} from '../types';
import { buildClient } from './clientRequests';
import { HarnessConnection, SHUT_DOWN } from './harnessConnection';
import {
  cancelAllSessionTreeRequests,
  cancelSessionTreeRequests,
  parentOf,
  rejectWaiting,
  takeWaiting,
  type AcpClientDeps,
} from './pendingRequests';
import { runSendMessageFlow } from './promptExchange';
import { SessionLifecycle } from './sessionLifecycle';
import { ingestTodoCall } from './sessionUpdates';
import { StreamCallbackRouter } from './streamRouter';
import { SubagentRegistry } from './subagentRegistry';
import { SubagentRequestLifecycle } from './subagentReplay';
import type { TurnCompleteTracker } from './turnCompleteTracker';
import { HarnessVendorMethods } from './vendorMethods';

const log = createLogger('acp');

export class AcpSessionProvider extends HarnessVendorMethods implements LocalSessionProvider {
  protected readonly harness: HarnessConnection;
  /** What the harness's requests and notifications work on; it outlives each connection. */
  private readonly client: AcpClientDeps;
  private readonly lifecycle: SessionLifecycle;
  private readonly trackersBySession = new Map<string, TurnCompleteTracker>();
  private activeTurnCount = 0;
  private authAbortController: AbortController | null = null;

  constructor(
    config: HarnessConfig,
    cwd: string,
    callbacks: SessionCallbacks,
    isPackaged: boolean,
    options: LocalProviderOptions,
  ) {
    super();
    const subagents = new SubagentRegistry();
    this.client = {
      callbacks: {
        ...callbacks,
        onConfigOptionUpdate: (sessionId, configOptions) =>
          callbacks.onConfigOptionUpdate(sessionId, configOptions, isModelThinkingSupported(this.agentCapabilities)),
      },
      requestHandlersBySession: new Map(),
      streamRouter: new StreamCallbackRouter(),
      subagents,
      subagentReplay: new SubagentRequestLifecycle(subagents, callbacks),
      elicitationResolvers: new Map(),
      extMethodResolvers: new Map(),
    };
    this.harness = new HarnessConnection({
      ...options,
      config,
      cwd,
      isPackaged,
      buildClient: () => buildClient(this.client),
      onCliStatus: (status) => callbacks.onCliStatus?.(status),
      onReadiness: (ready) => callbacks.onReadiness?.(ready),
      onLost: () => this.reportConnectionLoss(),
      onClosed: () => this.releaseAll(),
    });
    const { harness, trackersBySession } = this;
    this.lifecycle = new SessionLifecycle({ ...this.client, harness, trackersBySession });
  }

  // ---- The harness

  get agentInfo(): Implementation | null {
    return this.harness.agentInfo;
  }

  get agentCapabilities(): AgentCapabilities | null {
    return this.harness.agentCapabilities;
  }

  get authMethods(): AuthMethod[] {
    return this.harness.authMethods;
  }

  get isRunning(): boolean {
    return this.harness.connection !== null;
  }

  isReady(): boolean {
    return this.harness.isReady();
  }

  getProcessInfo(): HarnessProcessInfo {
    return this.harness.getProcessInfo();
  }

  /** While true, the harness must not be restarted. */
  hasActiveWork(): boolean {
    return this.activeTurnCount > 0 || this.freshRequests.length > 0 || this.authAbortController !== null;
  }

  ensureInitialized(): Promise<void> {
    return this.harness.ensureInitialized();
  }

  handleConnectionLoss(): void {
    this.harness.handleConnectionLoss();
  }

  dispose(): Promise<boolean> {
    return this.harness.dispose();
  }

  disconnectSubagents(): void {
    cancelAllSessionTreeRequests(this.client);
    const { subagents, callbacks } = this.client;
    for (const parent of subagents.parentSessionIds) callbacks.onSubagentDisconnected(parent);
  }

  private reportConnectionLoss(): void {
    cancelAllSessionTreeRequests(this.client);
    this.client.callbacks.onConnectionLost?.(this.client.streamRouter.sessionIds);
    this.disconnectSubagents();
  }

  /** The trackers stay: a turn that finds its own and no routing knows that its connection was lost. */
  private releaseAll(): void {
    cancelAllSessionTreeRequests(this.client);
    rejectWaiting(this.client, new Error(SHUT_DOWN));
    this.client.streamRouter.clearAll();
    this.client.requestHandlersBySession.clear();
  }

  // ---- Sessions

  newSession(cwd: string, options?: OpenSessionOptions): Promise<NewSessionResponse> {
    return this.lifecycle.newSession(cwd, options);
  }

  loadSession(
    sessionId: string,
    cwd: string,
    options?: OpenSessionOptions,
    replayAttempt?: number,
  ): Promise<LoadSessionResponse> {
    return this.lifecycle.loadSession(sessionId, cwd, options, replayAttempt);
  }

  cancel(sessionId: string): Promise<void> {
    return this.lifecycle.cancel(sessionId);
  }

  setSessionConfigOption(params: SetConfigOptionParams): Promise<SetSessionConfigOptionResponse | undefined> {
    return this.lifecycle.setSessionConfigOption(params);
  }

  async closeSession(sessionId: string): Promise<void> {
    try {
      cancelSessionTreeRequests(this.client, sessionId);
      await this.lifecycle.closeSession(sessionId);
    } finally {
      const { subagents } = this.client;
      for (const id of [sessionId, ...subagents.childSessionIds(sessionId)]) this.releaseSessionRequests(id);
      subagents.clearParent(sessionId);
    }
  }

  /** The session must be open already: a prompt never starts the harness. */
  async sendMessage(sessionId: string, contentBlocks: ContentBlock[], callbacks: StreamCallbacks): Promise<void> {
    const connection = this.harness.requireConnection();
    this.activeTurnCount += 1;
    try {
      const deps = { streamRouter: this.client.streamRouter, trackersBySession: this.trackersBySession };
      await runSendMessageFlow(deps, connection, { sessionId, contentBlocks, callbacks });
    } finally {
      this.markSessionRequestsStale(sessionId);
      this.activeTurnCount -= 1;
    }
  }

  attachSessionStream(sessionId: string, callbacks: StreamCallbacks): void {
    this.client.streamRouter.attachSessionOwned(sessionId, callbacks);
  }

  /** A session with subagents keeps its handler between turns, since they go on asking. */
  setRequestHandler(sessionId: string, handler: AcpRequestHandler | null): void {
    if (handler) this.client.requestHandlersBySession.set(sessionId, handler);
    else if (!this.client.subagents.hasParentSession(sessionId)) this.client.requestHandlersBySession.delete(sessionId);
  }

  getSubagentContext(childSessionId: string): SubagentContext | undefined {
    const parentSessionId = this.client.subagents.getParentSessionId(childSessionId);
    if (parentSessionId === undefined) return undefined;
    const { cwd, title } = this.client.subagents.getLatestUpdate(childSessionId) ?? {};
    return { parentSessionId, cwd, title };
  }

  nextSubagentReplayAttempt(parentSessionId: string): number {
    return this.client.subagentReplay.nextAttempt(parentSessionId);
  }

  discardPendingSubagentReplay(parentSessionId: string, replayAttempt: number): void {
    this.client.subagentReplay.discard(parentSessionId, replayAttempt);
  }

  ingestTodoToolCall(sessionId: string, toolName: string, rawOutput: unknown): void {
    ingestTodoCall((id, todos) => this.client.callbacks.onTodosUpdate(id, todos), sessionId, toolName, rawOutput);
  }

  // ---- Requests of the harness

  /** Those that wait and whose turn is not over. */
  private get freshRequests() {
    const { elicitationResolvers, extMethodResolvers } = this.client;
    return [...elicitationResolvers.values(), ...extMethodResolvers.values()].filter(({ stale }) => !stale);
  }

  getPendingElicitations(sessionId?: string): PendingElicitation[] {
    return [...this.client.elicitationResolvers]
      .filter(([, { acpSessionId }]) => sessionId === undefined || parentOf(this.client, acpSessionId) === sessionId)
      .map(([requestId, { params, stale }]) => ({ requestId, params, stale }));
  }

  resolveElicitation(requestId: string, reply: ElicitationReply): string | null {
    const waiting = takeWaiting(this.client.elicitationResolvers, requestId);
    waiting?.resolve(reply);
    return waiting?.acpSessionId ?? null;
  }

  rejectElicitation(requestId: string, error: Error): boolean {
    const waiting = takeWaiting(this.client.elicitationResolvers, requestId);
    waiting?.reject(error);
    return waiting !== undefined;
  }

  resolveExtMethod(requestId: string, payload: unknown): boolean {
    const waiting = takeWaiting(this.client.extMethodResolvers, requestId);
    waiting?.resolve(payload);
    return waiting !== undefined;
  }

  rejectExtMethod(requestId: string, error: Error): boolean {
    const waiting = takeWaiting(this.client.extMethodResolvers, requestId);
    waiting?.reject(error);
    return waiting !== undefined;
  }

  markSessionRequestsStale(sessionId: string): void {
    const fresh = this.freshRequests.filter(({ acpSessionId }) => acpSessionId === sessionId);
    for (const waiting of fresh) waiting.stale = true;
    if (fresh.length > 0) {
      log.warn(`marked ${fresh.length} elicitation/extMethod resolver(s) stale for session ${sessionId}`);
    }
  }

  releaseSessionRequests(sessionId: string): void {
    const count = rejectWaiting(this.client, new Error(`session closed (${sessionId})`), sessionId);
    if (count > 0) log.warn(`released ${count} elicitation/extMethod resolver(s) for session ${sessionId}`);
  }

  // ---- Signing in

  async authenticate(methodId: string = AUTH_METHOD_AGENT): Promise<void> {
    if (this.authAbortController) throw new AuthInProgressError('Authenticate already in progress');
    const controller = new AbortController();
    this.authAbortController = controller;
    const { signal } = controller;
    try {
      const aborted = new Promise<never>((_, reject) => {
        signal.addEventListener('abort', () => reject(authenticateAborted()), { once: true });
      });
      // The harness isn't told of a cancel; its late answer finds nobody.
      await Promise.race([aborted, this.sendAuthenticate(methodId, signal)]);
    } finally {
      if (this.authAbortController === controller) this.authAbortController = null;
    }
  }

  private async sendAuthenticate(methodId: string, signal: AbortSignal): Promise<void> {
    const connection = await this.harness.connect();
    if (signal.aborted) throw authenticateAborted();
    await connection.authenticate({ methodId });
  }

  cancelAuthenticate(): void {
    this.authAbortController?.abort();
  }

  async logout(): Promise<void> {
    await (await this.harness.connect()).logout({});
  }
}

function authenticateAborted(): AuthAbortedError {
  const error = new AuthAbortedError('Authenticate aborted');
  error.name = 'AbortError';
  return error;
}

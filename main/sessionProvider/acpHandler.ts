// The one way by which the rest of the main process reaches the harness: starting and stopping its process, binding
// sessions, prompts, and the harness's own operations. A session has two ids, the application's ("session id") and
// the harness's ("ACP session id"); where an operation takes either, its parameter is called `id`.
import { homedir } from 'node:os';
import type { AgentCapabilities, ContentBlock } from '@agentclientprotocol/sdk';
import { isModelThinkingSupported, isSetSessionTitleSupported } from '@/shared/acp/capabilities';
import { MODEL_OPTION_ID } from '@/shared/acp/configOptions';
import type {
  AuthStatusInfo,
  CompactAbortResult,
  CompactResult,
  ImportApplyResult,
  ImportDiscovery,
  ImportSelection,
  PathTrustDecision,
  PathTrustInfo,
  SteerResult,
  SubmitFeedbackResult,
} from '@/shared/acp/results';
import { EXT_SET_SESSION_TITLE_METHOD, type FeedbackParams } from '@/shared/acp/vendor';
import type { FileAttachment } from '@/shared/types/attachment';
import type { ModelInfo } from '@/shared/types/capabilities';
import type { DesktopConfig } from '@/shared/types/config';
import type { Session } from '@/shared/types/session';
import { createLogger } from '../core/logging';
import { isAppQuitting } from '../core/quitting';
import { nextTurnSeq } from '../messageSender/turnSequence';
import { AcpSessionProvider } from './acpSessionProvider';
import { DiscoverySessions } from './discoverySessions';
import type {
  AcpHandlerOptions,
  ApprovalPrompt,
  ConfigReader,
  HandlerHost,
  PendingApprovals,
  SessionStart,
  SessionStartDecision,
  SessionStartRequest,
  SessionStartResult,
  SessionStreamFactory,
  StartGuard,
  SteerEvent,
} from './handlerTypes';
import { ModelThinking } from './modelThinking';
import { createRequestHandler, PermissionRequests } from './requestHandler';
import { busyBreakdown, type BusyContext, RestartGate, type RestartOutcome } from './restartGate';
import { SessionBindings } from './sessionBindings';
import { applyConfigOptionResponse, applyConfigOptionUpdate, type ProviderCapabilities, resolveProviderCapabilities } from './sessionState';
import { settledWithin } from './settledWithin';
import { Steering } from './steering';
import type { TerminalManager } from './terminalManager';
import type {
  AcpRequestHandler,
  ElicitationReply,
  LocalSessionProvider,
  PendingElicitation,
  SessionCallbacks,
  SessionProvider,
  SessionState,
  StreamCallbacks,
} from './types';

const log = createLogger('acpHandler');
const lifecycleLog = createLogger('acpHandler.lifecycle');

/** Bound of each cancel and of each stopped process while everything is torn down. */
export const DISPOSE_TIMEOUT_MS = 15_000;

type SessionClosedListener = (sessionId: string, acpSessionId?: string) => void;

export class AcpHandler {
  /** The harness of this machine, and the configuration (executable and environment) that it belongs to. */
  private harness: { configKey: string; provider: LocalSessionProvider } | null = null;
  /** Stopped harnesses that are not gone yet; the shutdown waits for them too. */
  private readonly teardowns = new Set<Promise<void>>();
  private sessionCallbacks: SessionCallbacks | null = null;
  private sessionStreamFactory: SessionStreamFactory | null = null;
  /** Grows whenever the harnesses are stopped, so that what began before can tell. */
  private generation = 0;
  private readonly sessionClosedListeners: SessionClosedListener[] = [];

  private readonly bindings: SessionBindings;
  private readonly sessionStart: SessionStart;
  private readonly permissions = new PermissionRequests();
  private readonly gate: RestartGate;
  private readonly discovery: DiscoverySessions;
  private readonly steering = new Steering();
  private readonly thinking: ModelThinking;

  constructor(
    private readonly configManager: ConfigReader,
    private readonly terminalManager: TerminalManager,
    private readonly host: HandlerHost,
    private readonly options: AcpHandlerOptions,
  ) {
    const { registry } = options;
    this.bindings = new SessionBindings(registry, () => this.getProvider());
    this.gate = new RestartGate({
      busyContext: () => ({
        pendingPermissions: this.permissions.size,
        inFlightSessions: registry.inFlightCount(),
        harness: this.harness,
      }),
      dispose: () => this.dispose(),
      onStopped: () => {
        registry.clearDiscovery();
        options.onDiscoveryInvalidated?.();
      },
      trackedCount: () => registry.trackedCount(),
      onRestarted: () => options.onRestarted?.(),
      onRestartFailed: (message) => options.onRestartFailed?.(message),
    });
    this.discovery = new DiscoverySessions({
      registry,
      getOrCreateProvider: () => this.getOrCreateProvider(),
      getProvider: () => this.getProvider(),
      generation: () => this.generation,
      onDiscoveryInvalidated: (cwd) => options.onDiscoveryInvalidated?.(cwd),
    });
    const onConfigOptionUpdate: Parameters<typeof options.createSessionStart>[0]['onConfigOptionUpdate'] = (...args) =>
      this.sessionCallbacks?.onConfigOptionUpdate(...args);
    this.thinking = new ModelThinking(this.bindings, onConfigOptionUpdate);
    this.sessionStart = options.createSessionStart({
      getOrCreateProvider: () => this.getOrCreateProvider(),
      beginStart: () => this.beginStart(),
      onConfigOptionUpdate,
      localTracked: (acpSessionId) => this.localTracked(acpSessionId),
      remoteTracked: (acpSessionId) => this.bindings.remoteTracked(acpSessionId),
      localBinding: (sessionId) => {
        const bound = registry.findTracked((state) => state.id === sessionId);
        return bound && this.localTracked(bound.acpSessionId);
      },
    });
  }

  // ---- Set-up

  /** Comes before every operation that needs a harness. Other callbacks later stop the harnesses that use the old ones. */
  initialize(callbacks: SessionCallbacks): void {
    if (this.sessionCallbacks && this.sessionCallbacks !== callbacks) this.disposeInBackground();
    this.sessionCallbacks = callbacks;
  }

  /** What a session streams between the user's prompts goes to the callbacks that the factory builds. */
  setSessionStreamFactory(factory: SessionStreamFactory): void {
    this.sessionStreamFactory = factory;
  }

  /** `acpSessionId` is absent when a lost connection or a stopped harness releases the session's own runs. */
  onSessionClosed(listener: SessionClosedListener): void {
    this.sessionClosedListeners.push(listener);
  }

  onSteerSubmitted(listener: (event: SteerEvent) => void): void {
    this.steering.onSubmitted(listener);
  }

  onSteerInjected(listener: (event: SteerEvent) => void): void {
    this.steering.onInjected(listener);
  }

  // ---- The harness of this machine

  /** The provider of the current configuration. Creating one starts no process; its first use does. */
  getOrCreateProvider(): LocalSessionProvider {
    const callbacks = this.sessionCallbacks;
    if (!callbacks) throw new Error('You must configure session callbacks by calling initialize first');
    // What the page still asks for must not start a process that outlives the application.
    if (isAppQuitting()) throw new Error('The application is closing');
    const config = this.configManager.getConfig();
    // Attempts to start nothing would take the screen that says so off the window for as long as they last.
    if (!this.harness && this.configManager.isHarnessMissing) throw new Error('The Vexel CLI was not found');
    const configKey = JSON.stringify({ exec: config.vexel.executablePath, env: config.vexel.env ?? {} });
    if (this.harness && this.harness.configKey !== configKey) this.disposeInBackground();
    this.harness ??= { configKey, provider: this.createProvider(config, callbacks) };
    return this.harness.provider;
  }

  private createProvider(config: DesktopConfig, callbacks: SessionCallbacks): LocalSessionProvider {
    const { registry, createProvider = this.createHarnessClient, onReadiness } = this.options;
    const provider = createProvider(config, {
      ...callbacks,
      onConfigOptionUpdate: (acpSessionId, configOptions, modelThinkingSupported) => {
        const state = registry.getTracked(acpSessionId);
        if (state) applyConfigOptionUpdate(state, configOptions);
        callbacks.onConfigOptionUpdate(acpSessionId, configOptions, modelThinkingSupported);
      },
      onReadiness: (ready) => onReadiness?.(ready),
      onConnectionLost: (acpSessionIds) => this.connectionLost(provider, acpSessionIds),
    });
    return provider;
  }

  private readonly createHarnessClient = (config: DesktopConfig, callbacks: SessionCallbacks): LocalSessionProvider => {
    const { runtime, paths } = this.host;
    // One process serves every project, so it runs in the application's own folder.
    return new AcpSessionProvider(config, process.cwd(), callbacks, runtime.isPackaged, {
      ...this.options.providerOptions,
      userSkillsDir: paths.tavrinSkillsDir(),
    });
  };

  /** Never creates one: null before the first need. */
  getProvider(): LocalSessionProvider | null {
    return this.harness?.provider ?? null;
  }

  /** For operations that may be the first to need the harness. */
  private async onProvider<T>(step: (provider: LocalSessionProvider) => Promise<T>): Promise<T> {
    return step(this.getOrCreateProvider());
  }

  ensureInitialized(): Promise<void> {
    return this.onProvider((provider) => provider.ensureInitialized());
  }

  /** The harness has started and answered. */
  isReady(): boolean {
    return this.getProvider()?.isReady() ?? false;
  }

  getAgentCapabilities(): AgentCapabilities | null {
    return this.getProvider()?.agentCapabilities ?? null;
  }

  agentSupportsImages(): boolean {
    return this.getAgentCapabilities()?.promptCapabilities?.image === true;
  }

  getAgentVersion(): string | undefined {
    return this.getProvider()?.agentInfo?.version;
  }

  /** The models of the home folder's discovery session, of any other, or of any bound session. */
  getModels(): ModelInfo[] {
    const { registry } = this.options;
    const hasModels = (state: SessionState) => state.availableModels.length > 0;
    const home = registry.getDiscovery(homedir());
    const source = home && hasModels(home) ? home : (registry.findDiscovery(hasModels) ?? registry.findTracked(hasModels));
    return source?.availableModels ?? [];
  }

  /** The harness knows none of its sessions after its next start, so they are forgotten and loaded again when needed. */
  private connectionLost(provider: LocalSessionProvider, acpSessionIds: string[]): void {
    this.releaseAdoptedRuns(acpSessionIds);
    // The provider goes on reporting the loss; its reports name the sessions by the ids that are forgotten here.
    queueMicrotask(() => {
      if (this.getProvider() !== provider) return;
      const { registry } = this.options;
      for (const acpSessionId of registry.trackedIds()) this.forgetTracked(acpSessionId);
      registry.clearDiscovery();
      // Nobody is left to end the commands that it had run here.
      this.terminalManager.cleanup();
    });
  }

  // ---- Binding a session

  /** Takes either id. */
  getSessionState(id: string): SessionState | null {
    return this.bindings.getSessionState(id);
  }

  /** The same, but never a session that runs in a remote workspace. */
  getLocalSessionState(id: string): SessionState | null {
    return this.bindings.getLocalSessionState(id);
  }

  /** Where the session would run. */
  resolveSessionStartDecision(request: SessionStartRequest): Promise<SessionStartDecision> {
    return this.sessionStart.resolve(request);
  }

  /** Binds the session to the harness: as it is bound already, by loading its conversation, or with a new one. */
  async ensureSession(request: SessionStartRequest): Promise<SessionStartResult> {
    const result = await this.sessionStart.start(request);
    if (result.kind === 'local' && result.state) {
      const provider = this.getProvider();
      if (provider) this.attachSessionStream(result.state, provider);
    }
    if (result.kind === 'remote-attached') this.registerRemoteAttachment(result.state, result.provider);
    return result;
  }

  private beginStart(): StartGuard {
    const { generation } = this;
    this.gate.begin('starting');
    return { isStale: () => generation !== this.generation, release: () => this.gate.end('starting') };
  }

  /** A session whose harness is gone is no longer bound, even when its start ended just after the loss. */
  private localTracked(acpSessionId: string): SessionState | null {
    const state = this.options.registry.getTracked(acpSessionId);
    if (!state || this.getProvider()?.isRunning) return state;
    this.forgetTracked(acpSessionId);
    return null;
  }

  private attachSessionStream({ id, acpSessionId }: SessionState, provider: SessionProvider): void {
    if (id === null || !this.sessionStreamFactory) return;
    provider.attachSessionStream(acpSessionId, this.sessionStreamFactory(id, acpSessionId));
  }

  private registerRemoteAttachment(state: SessionState, provider: SessionProvider): void {
    this.bindings.setRemote(state, provider);
    this.attachSessionStream(state, provider);
    const thinkingSupported = isModelThinkingSupported(provider.agentCapabilities);
    this.sessionCallbacks?.onConfigOptionUpdate(state.acpSessionId, state.configOptions, thinkingSupported);
  }

  private forgetTracked(acpSessionId: string): void {
    this.thinking.forget(acpSessionId);
    this.options.registry.deleteTracked(acpSessionId);
  }

  // ---- Prompts

  /** Completes when the turn has ended; failures of the turn itself are told to the callbacks. */
  async sendMessage(
    acpSessionId: string,
    contentBlocks: ContentBlock[],
    callbacks: StreamCallbacks,
    requestHandler: AcpRequestHandler,
  ): Promise<void> {
    const provider = this.bindings.requireProvider('[acpHandler] sendMessage', acpSessionId);
    provider.setRequestHandler(acpSessionId, requestHandler);
    try {
      await provider.sendMessage(acpSessionId, contentBlocks, callbacks);
    } finally {
      provider.setRequestHandler(acpSessionId, null);
    }
  }

  /** One for each turn. The user's answers go through `pendingApprovals`, under the prompt's approval id. */
  createRequestHandler(
    pendingApprovals: PendingApprovals,
    onRequestApproval: (prompt: ApprovalPrompt) => void,
  ): AcpRequestHandler {
    return createRequestHandler({
      permissions: this.permissions,
      getSessionId: (acpSessionId) => this.bindings.requestingSessionId(acpSessionId),
      getSessionCwd: (acpSessionId) => this.bindings.getSessionCwd(acpSessionId),
      host: this.host,
      terminalManager: this.terminalManager,
      pendingApprovals,
      onRequestApproval,
    });
  }

  setRequestHandler(acpSessionId: string, handler: AcpRequestHandler | null): void {
    this.bindings.sessionProvider(acpSessionId)?.setRequestHandler(acpSessionId, handler);
  }

  /** The questions that wait for the user in a session, to be shown again. */
  getPendingElicitations(sessionId: string): PendingElicitation[] {
    const acpSessionId = this.bindings.resolveAcpSessionId(sessionId);
    if (acpSessionId === undefined) return [];
    return this.bindings.sessionProvider(acpSessionId)?.getPendingElicitations(acpSessionId) ?? [];
  }

  /** Answers a question of the harness; null when it waits no more, or its session is bound no more. */
  resolveElicitation(requestId: string, reply: ElicitationReply): string | null {
    for (const provider of this.bindings.allProviders) {
      const acpSessionId = provider.resolveElicitation(requestId, reply);
      if (acpSessionId !== null) return this.bindings.requestingSessionId(acpSessionId);
    }
    return null;
  }

  ingestTodoToolCall(acpSessionId: string, toolName: string, rawOutput: unknown): void {
    this.bindings.sessionProvider(acpSessionId)?.ingestTodoToolCall(acpSessionId, toolName, rawOutput);
  }

  async submitFeedback(
    acpSessionId: string,
    sentiment: FeedbackParams['sentiment'],
    reason?: string,
  ): Promise<SubmitFeedbackResult> {
    return this.bindings.requireProvider('submitFeedback', acpSessionId).submitFeedback(acpSessionId, sentiment, reason);
  }

  // ---- A session's options

  /** False when the session already has the model, or the change did not reach the harness. */
  async setModel(acpSessionId: string, modelId: string): Promise<boolean> {
    const state = this.getSessionState(acpSessionId);
    if (!state || state.modelId === modelId) return false;
    return this.setSessionConfigOption(acpSessionId, { configId: MODEL_OPTION_ID, value: modelId });
  }

  async setSessionConfigOption(
    acpSessionId: string,
    option: { configId: string; value: string | boolean },
  ): Promise<boolean> {
    const state = this.getSessionState(acpSessionId);
    if (!state) {
      log.warn({ acpSessionId }, 'setSessionConfigOption: session not found or closed');
      return false;
    }
    const provider = this.bindings.sessionProvider(acpSessionId);
    if (!provider) return false;
    this.thinking.nextGeneration(acpSessionId);
    const response = await provider.setSessionConfigOption({ sessionId: acpSessionId, ...option });
    if (!response) return false;
    applyConfigOptionResponse(state, response, option);
    return true;
  }

  /** True when the session's options were brought up to date. */
  readModelThinking(acpSessionId: string): Promise<boolean> {
    return this.thinking.read(acpSessionId);
  }

  /** False when the level was not applied, or a newer request has overtaken this one. */
  setModelThinking(acpSessionId: string, modelId: string, value: string): Promise<boolean> {
    return this.thinking.set(acpSessionId, modelId, value);
  }

  // ---- Steering, compaction, titles

  /** Hands guidance to the running turn; it was taken up when the answer's status is "injected". Takes either id. */
  async steer(id: string, steerPrompt: string, attachments: FileAttachment[] = []): Promise<SteerResult> {
    const { acpSessionId, provider } = this.bindings.requireSession('steer', id, 'steer');
    const event = { sessionId: id, steerPrompt, attachments, issuedAt: nextTurnSeq() };
    return this.steering.steer(provider, acpSessionId, event);
  }

  /** Waits, within the time, until the harness has answered the steers that are in flight now. */
  awaitSteersSettled(sessionId: string, timeoutMs: number): Promise<void> {
    return this.steering.awaitSettled(sessionId, timeoutMs);
  }

  /** Takes either id. */
  async compactSession(id: string, instructions?: string): Promise<CompactResult> {
    const { acpSessionId, provider } = this.bindings.requireSession('compactSession', id, 'compact');
    return this.gate.track('inFlightCompacts', () => provider.compact(acpSessionId, instructions));
  }

  /** Takes either id. */
  async abortCompaction(id: string): Promise<CompactAbortResult> {
    const { acpSessionId, provider } = this.bindings.requireSession('abortCompaction', id, 'abort');
    return this.gate.track('inFlightCompacts', () => provider.abortCompaction(acpSessionId));
  }

  /** Gives the conversation its title in the harness's own log. Takes either id. */
  async setSessionTitle(id: string, title: string): Promise<void> {
    const { acpSessionId, provider } = this.bindings.requireSession('setSessionTitle', id, 'rename');
    if (!this.bindings.remoteProvider(acpSessionId) && !isSetSessionTitleSupported(provider.agentCapabilities)) {
      throw new Error(`setSessionTitle: agent does not advertise ${EXT_SET_SESSION_TITLE_METHOD} (sessionId=${id})`);
    }
    await this.gate.track('inFlightRenames', () => provider.setSessionTitle(acpSessionId, title));
  }

  // ---- Ending a session's work

  /** Ends the running turn; the session stays bound. */
  async cancelTurn(acpSessionId: string): Promise<void> {
    this.cancelPermissionRequests(acpSessionId);
    await this.bindings.sessionProvider(acpSessionId)?.cancel(acpSessionId);
  }

  private cancelPermissionRequests(acpSessionId: string): void {
    const { toolCallIds, childToolCallIds } = this.permissions.cancelSession(acpSessionId);
    if (toolCallIds.length === 0) return;
    const report = this.sessionCallbacks?.onPermissionRequestsCancelled?.bind(this.sessionCallbacks);
    report?.(acpSessionId, toolCallIds);
    for (const [subagentSessionId, ids] of childToolCallIds) report?.(acpSessionId, ids, subagentSessionId);
  }

  /** Ends the running turn and forgets the binding; the conversation stays open in the harness. Takes either id. */
  async cancelSession(id: string): Promise<void> {
    const acpSessionId = this.bindings.resolveAcpSessionId(id);
    if (!acpSessionId) return;
    await this.cancelTurn(acpSessionId);
    this.forgetTracked(acpSessionId);
    this.options.registry.deleteRemote(acpSessionId);
  }

  /** Closes the conversation in the harness and forgets the binding; it can be loaded again later. */
  async closeSession(sessionId: string, acpSessionId?: string): Promise<void> {
    const { registry, remoteSessionAttach } = this.options;
    const resolvedId = acpSessionId ?? this.bindings.resolveAcpSessionId(sessionId);
    try {
      const remoteProvider = resolvedId === undefined ? undefined : this.bindings.remoteProvider(resolvedId);
      if (remoteProvider || (resolvedId === undefined && (await this.mayRunRemotely(sessionId)))) {
        remoteSessionAttach?.stopSession(sessionId);
      }
      if (remoteProvider && resolvedId !== undefined) {
        remoteProvider.releaseSessionRequests(resolvedId);
        registry.deleteRemote(resolvedId);
      } else if (resolvedId !== undefined) {
        await this.getProvider()?.closeSession(resolvedId);
        registry.deleteTracked(resolvedId);
        registry.deleteInFlight(resolvedId);
      }
      registry.deleteInFlight(sessionId);
    } finally {
      if (resolvedId !== undefined) {
        this.thinking.forget(resolvedId);
        this.notifySessionClosed(sessionId, resolvedId);
      }
    }
  }

  /** Also when its record cannot be read: stopping an attachment that does not exist does nothing. */
  private async mayRunRemotely(sessionId: string): Promise<boolean> {
    let record: Session | null;
    try {
      record = await this.options.sessionStore.get(sessionId);
    } catch {
      return true;
    }
    return record?.environment.kind === 'remote';
  }

  private notifySessionClosed(sessionId: string, acpSessionId?: string): void {
    if (acpSessionId !== undefined) this.sessionCallbacks?.onSubagentDisconnected(acpSessionId, sessionId);
    for (const listener of this.sessionClosedListeners) {
      try {
        listener(sessionId, acpSessionId);
      } catch (error) {
        log.error('session close listener failed', error);
      }
    }
  }

  /** Ends the runs that agents had started by themselves: of these sessions, or of all. */
  private releaseAdoptedRuns(acpSessionIds?: string[]): void {
    const { registry } = this.options;
    for (const acpSessionId of acpSessionIds ?? [...registry.trackedIds(), ...registry.remoteIds()]) {
      const sessionId = registry.getSessionId(acpSessionId);
      if (sessionId !== null) this.notifySessionClosed(sessionId);
    }
  }

  // ---- What the harness offers in a folder

  ensureDiscoverySession(cwd: string): Promise<SessionState | null> {
    return this.discovery.ensure(cwd);
  }

  disposeDiscoverySession(cwd: string): void {
    this.discovery.dispose(cwd);
  }

  getProviderCapabilities(cwd: string): Promise<ProviderCapabilities> {
    return resolveProviderCapabilities((folder) => this.discovery.ensure(folder), cwd);
  }

  // ---- Operations of the harness that concern no session

  /** Never fails: "unknown" when the harness cannot be asked. */
  getAuthStatus(): Promise<AuthStatusInfo> {
    return this.onProvider((provider) => provider.getAuthStatus());
  }

  setOnboardingFlag(seenAt: string): Promise<void> {
    return this.onProvider((provider) => provider.setOnboardingFlag(seenAt));
  }

  getPathTrust(path: string): Promise<PathTrustInfo> {
    return this.onProvider((provider) => provider.getPathTrust(path));
  }

  setPathTrust(path: string, decision: PathTrustDecision): Promise<PathTrustInfo> {
    return this.onProvider((provider) => provider.setPathTrust(path, decision));
  }

  importDiscover(): Promise<ImportDiscovery> {
    return this.onProvider((provider) => this.gate.track('inFlightImports', () => provider.importDiscover()));
  }

  importApply(selection: ImportSelection): Promise<ImportApplyResult> {
    return this.onProvider((provider) => this.gate.track('inFlightImports', () => provider.importApply(selection)));
  }

  // ---- Restarts and the end

  /** Restarts the harness unless something is in flight; the next operation starts the new one. */
  restart(options?: { force?: boolean }): Promise<RestartOutcome> {
    return this.gate.restart(options);
  }

  getRestartGeneration(): number {
    return this.gate.getRestartGeneration();
  }

  /** Lets the restart that was answered "busy" happen when everything has ended. */
  setPendingRestart(): void {
    this.gate.setPendingRestart();
  }

  maybeFirePendingRestart(): Promise<void> {
    return this.gate.maybeFirePendingRestart();
  }

  resetRestartFailures(): void {
    this.gate.resetRestartFailures();
  }

  isBusy(): boolean {
    return this.gate.isBusy();
  }

  busyContext(): BusyContext {
    return this.gate.busyContext();
  }

  busyBreakdown(): string[] {
    return busyBreakdown(this.gate.busyContext());
  }

  /** Counts a run that an agent started by itself, until `endAdoptedSessionRun`. */
  beginAdoptedSessionRun(): void {
    this.gate.begin('adoptedRuns');
  }

  async endAdoptedSessionRun(): Promise<void> {
    if (this.gate.count('adoptedRuns') <= 0) {
      lifecycleLog.warn('endAdoptedSessionRun: count already zero — begin/end imbalance');
    }
    this.gate.end('adoptedRuns');
    await this.gate.maybeFirePendingRestart();
  }

  /**
   * Stops every harness and forgets every binding; what is needed afterwards starts anew. Completes when the processes
   * are gone, those stopped earlier too, or their time is up.
   */
  async dispose(): Promise<void> {
    const teardown = this.tearDown();
    this.teardowns.add(teardown);
    const forget = () => this.teardowns.delete(teardown);
    void teardown.then(forget, forget);
    await Promise.all(this.teardowns);
  }

  private disposeInBackground(): void {
    this.dispose().catch((error: unknown) => lifecycleLog.error('dispose failed', error));
  }

  private async tearDown(): Promise<void> {
    const { registry, remoteSessionAttach } = this.options;
    this.generation += 1;
    this.releaseAdoptedRuns();
    remoteSessionAttach?.stopAll();
    const provider = this.getProvider();
    if (!provider) return;

    const acpSessionIds = registry.trackedIds();
    lifecycleLog.info(
      `[mcp-diag] disposeHandler: cancelling ${acpSessionIds.length} session(s) across 1 provider(s), ` +
        `pendingPermissionResolvers=${this.permissions.size}, inFlightSessionPromises=${registry.inFlightCount()}`,
    );
    // All of this happens before the first wait, so that new work finds nothing of the old. What waits for the user
    // leaves the screen while its session can still be told.
    for (const acpSessionId of acpSessionIds) {
      this.cancelPermissionRequests(acpSessionId);
      provider.releaseSessionRequests(acpSessionId);
    }
    registry.clearAll();
    this.harness = null;
    this.permissions.cancelAll();

    await Promise.all(acpSessionIds.map((acpSessionId) => settledWithin(DISPOSE_TIMEOUT_MS, provider.cancel(acpSessionId))));
    await settledWithin(DISPOSE_TIMEOUT_MS, provider.dispose());
  }
}

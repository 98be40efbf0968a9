// The rest of the main process reaches the agent only through this class: it starts and stops the agent process, binds
// sessions, sends prompts, and offers the agent's own operations. A session has two ids, the application's ("session
// id") and the agent's ("ACP session id"); a parameter that accepts either is called `id`. A session is bound while its
// agent has the conversation open.
import type { AgentCapabilities, ContentBlock } from '@agentclientprotocol/sdk';
import { SessionInTerminalError } from '@/main/core/errors';
import { HARNESS_STOPPED } from '@/shared/acp/connectionClosed';
import { isModelThinkingSupported, isSetSessionTitleSupported } from '@/shared/acp/capabilities';
import type { PermissionOptionKind } from '@/shared/acp/protocol';
import type {
  CompactAbortResult,
  CompactResult,
  ImportApplyResult,
  ImportDiscovery,
  ImportSelection,
  ListResourcesResult,
  PathTrustDecision,
  PathTrustInfo,
  ProbeMcpServerResult,
  SteerResult,
  SubmitFeedbackResult,
} from '@/shared/acp/results';
import { EXT_SET_SESSION_TITLE_METHOD, type FeedbackParams } from '@/shared/acp/vendor';
import type { StoredMcpServer } from '@/shared/mcp/servers';
import { imageReferenceWireText } from '@/shared/utils/imageReferences';
import type {
  AcpRequestHandler,
  ConfigOptionChange,
  ElicitationReply,
  LocalSessionProvider,
  PendingElicitation,
  RemoteSessionProvider,
  SessionCallbacks,
  SessionProvider,
  SessionState,
  StreamCallbacks,
} from '../types';
import { ChatMemory } from './chatMemory';
import { DiscoverySessions } from './discoverySessions';
import type {
  AcpHandlerOptions,
  ApprovalPrompt,
  ConfigReader,
  HandlerHost,
  SessionStart,
  SessionStartDecision,
  SessionStartRequest,
  SessionStartResult,
  SessionStreamFactory,
  StartGuard,
} from './handlerTypes';
import { LocalHarness } from './localHarness';
import { type McpProbeDeps, probeMcpServer } from './mcpProbe';
import { PermissionRequests } from './permissionRequests';
import { createRequestHandler } from './requestHandler';
import { type BusyWork, RestartGate } from './restartGate';
import { SessionBindings } from './sessionBindings';
import { type SessionClosedListener, SessionEndings } from './sessionEndings';
import { SessionOptions } from './sessionOptions';
import { type ProviderCapabilities, resolveProviderCapabilities } from './sessionState';
import { SignIn } from './signIn';
import type { TerminalManager } from './terminalManager';

export class AcpHandler {
  readonly restartGate: RestartGate;
  readonly signIn: SignIn;
  private readonly harness: LocalHarness;
  private readonly bindings: SessionBindings;
  private readonly sessionStart: SessionStart;
  private readonly sessionOptions: SessionOptions;
  private readonly endings: SessionEndings;
  private readonly discovery: DiscoverySessions;
  private readonly permissions = new PermissionRequests((acpSessionId) => this.isRemoteSession(acpSessionId));
  private sessionStreamFactory: SessionStreamFactory | null = null;
  private remoteRequestHandlerFactory: ((sessionId: string) => AcpRequestHandler) | null = null;
  private waitingForStop: (() => void)[] = [];

  constructor(
    configManager: ConfigReader,
    private readonly terminalManager: TerminalManager,
    private readonly host: HandlerHost,
    private readonly options: AcpHandlerOptions,
  ) {
    const { registry, onDiscoveryInvalidated, onRestarted, onRestartFailed, onRestartDeferred } = options;
    const { permissions } = this;
    const getProvider = () => harness.getProvider();
    const getCallbacks = () => harness.callbacks;
    const onConfigOptionUpdate: SessionCallbacks['onConfigOptionUpdate'] = (...args) =>
      getCallbacks()?.onConfigOptionUpdate(...args);
    const warn = (message: string) => host.emit({ type: 'notify', level: 'warn', message });

    const bindings = new SessionBindings(registry, getProvider);
    const sessionOptions = new SessionOptions(bindings, onConfigOptionUpdate, warn);
    const endings = new SessionEndings({
      ...options,
      bindings,
      permissions,
      sessionOptions,
      getProvider,
      getCallbacks,
    });
    const harness: LocalHarness = new LocalHarness({
      ...options,
      configManager,
      host,
      terminalManager,
      permissions,
      endings,
      onCompacted: () => void this.restartGate.maybeFirePendingRestart(),
    });
    this.bindings = bindings;
    this.sessionOptions = sessionOptions;
    this.endings = endings;
    this.harness = harness;
    this.discovery = new DiscoverySessions({ registry, harness, onDiscoveryInvalidated });
    this.restartGate = new RestartGate({
      busyContext: () => ({
        pendingPermissions: permissions.localCount,
        inFlightSessions: registry.inFlightCount(),
        unawaitedSsoRequest: this.signIn.ssoFlow.hasUnawaitedSsoRequest(),
        parkedSsoOrgSelection: this.signIn.ssoFlow.hasLiveSsoOrgSelection(),
        harness: harness.current,
      }),
      dispose: () => this.stopHarness(),
      onStopped: () => {
        registry.clearDiscovery();
        onDiscoveryInvalidated?.();
      },
      trackedCount: () => registry.trackedCount(),
      onRestarted,
      onRestartFailed,
      onRestartDeferred,
    });
    this.signIn = new SignIn({
      gate: this.restartGate,
      getProvider,
      onProvider: (step) => this.onProvider(step),
      invalidateDiscoverySessions: () => this.discovery.invalidateAll(),
      onAuthenticationChanged: options.onAuthenticationChanged,
    });
    const memory = new ChatMemory({
      bindings,
      getPreference: () => configManager.getConfig().preferences?.chat?.defaultAutoMemory,
      listResources: () => this.listResources(),
      getCurrentOrganization: options.getCurrentOrganization,
      warn,
    });
    this.sessionStart = options.createSessionStart({
      getOrCreateProvider: () => harness.getOrCreateProvider(),
      beginStart: () => this.beginStart(),
      applyMemoryDefault: (id) => memory.applyChatMemoryDefault(id),
      onConfigOptionUpdate,
      localTracked: (acpSessionId) => registry.getTracked(acpSessionId),
      remoteTracked: (acpSessionId) => bindings.remoteTracked(acpSessionId),
      localBinding: (sessionId) => registry.findTracked((state) => state.id === sessionId),
    });
  }

  // ---- Setup

  /**
   * Must be called before any operation that needs an agent. If it is called again with other callbacks, the agent that
   * uses the old ones is stopped.
   */
  initialize(callbacks: SessionCallbacks): void {
    this.harness.initialize(callbacks);
  }

  /** The factory creates the callbacks that receive what a session streams between the user's prompts. */
  setSessionStreamFactory(factory: SessionStreamFactory): void {
    this.sessionStreamFactory = factory;
  }

  /**
   * The factory creates the handler that a remote session has from the beginning, because its agent may already be
   * working and ask for permission.
   */
  setRemoteRequestHandlerFactory(factory: (sessionId: string) => AcpRequestHandler): void {
    this.remoteRequestHandlerFactory = factory;
  }

  onSessionClosed(listener: SessionClosedListener): void {
    this.endings.onSessionClosed(listener);
  }

  // ---- The local agent

  /** Returns null if no agent has been needed yet; never creates one. */
  getProvider(): LocalSessionProvider | null {
    return this.harness.getProvider();
  }

  /** For operations that may be the first to need the agent. */
  private async onProvider<T>(step: (provider: LocalSessionProvider) => Promise<T>): Promise<T> {
    if (this.harness.isOutdated()) await this.followConfig();
    return step(this.harness.getOrCreateProvider());
  }

  ensureInitialized(): Promise<void> {
    return this.onProvider((provider) => provider.ensureInitialized());
  }

  /** True once the agent has started and answered. */
  isReady(): boolean {
    return this.getProvider()?.isReady() ?? false;
  }

  getAgentCapabilities(): AgentCapabilities | null {
    return this.getProvider()?.agentCapabilities ?? null;
  }

  /** Asks the session's own agent: a remote workspace has a different one. */
  agentSupportsImages(acpSessionId: string): boolean {
    return this.bindings.sessionProvider(acpSessionId)?.agentCapabilities?.promptCapabilities?.image === true;
  }

  // ---- Binding a session

  /** Accepts either id. */
  getSessionState(id: string): SessionState | null {
    return this.bindings.getSessionState(id);
  }

  /** Like `getSessionState`, but ignores sessions in remote workspaces. */
  getLocalSessionState(id: string): SessionState | null {
    return this.bindings.getLocalSessionState(id);
  }

  isRemoteSession(acpSessionId: string): boolean {
    return this.bindings.isRemote(acpSessionId);
  }

  /** Decides where the session would run, without starting it. */
  resolveSessionStartDecision(request: SessionStartRequest): Promise<SessionStartDecision> {
    return this.sessionStart.resolve(request);
  }

  /**
   * Binds the session to the agent: reuses an existing binding, loads the stored conversation, or starts a new one.
   * Throws while the conversation is open in a terminal, because two agents would write to the same log.
   */
  async ensureSession(request: SessionStartRequest): Promise<SessionStartResult> {
    const isInTerminal = () => this.options.isInTerminal?.(request.sessionId);
    if (isInTerminal()) throw new SessionInTerminalError();
    if (this.harness.isOutdated()) await this.followConfig();
    const result = await this.sessionStart.start(request);
    // The terminal took the conversation over while it was being loaded.
    if (isInTerminal()) {
      await this.closeSession(request.sessionId);
      throw new SessionInTerminalError();
    }
    if (result.kind === 'local' && !result.state && this.harness.wasLost) throw new Error(HARNESS_STOPPED);
    if (result.kind === 'local' && result.state) {
      const provider = this.getProvider();
      if (provider) this.attachSessionStream(result.state, provider);
    }
    if (result.kind === 'remote-attached') this.registerRemoteAttachment(result.state, result.provider);
    return result;
  }

  private beginStart(): StartGuard {
    const { generation } = this.harness;
    this.restartGate.begin('starting');
    return { isStale: () => generation !== this.harness.generation, release: () => this.restartGate.end('starting') };
  }

  private attachSessionStream({ id, acpSessionId }: SessionState, provider: SessionProvider): void {
    if (id === null || !this.sessionStreamFactory) return;
    provider.attachSessionStream(acpSessionId, this.sessionStreamFactory(id, acpSessionId));
  }

  private registerRemoteAttachment(state: SessionState, provider: RemoteSessionProvider): void {
    const { acpSessionId, id } = state;
    this.bindings.setRemote(state, provider);
    if (id !== null && this.remoteRequestHandlerFactory)
      provider.setRequestHandler(acpSessionId, this.remoteRequestHandlerFactory(id));
    this.attachSessionStream(state, provider);
    this.announceOptions(acpSessionId);
  }

  /** Repeats the options of all bound sessions, which a reloaded page has missed. */
  announceToPage(): void {
    const { registry } = this.options;
    for (const acpSessionId of [...registry.trackedIds(), ...registry.remoteIds()]) this.announceOptions(acpSessionId);
  }

  private announceOptions(acpSessionId: string): void {
    const { configOptions = [] } = this.getSessionState(acpSessionId) ?? {};
    const thinkingSupported = isModelThinkingSupported(this.bindings.sessionProvider(acpSessionId)?.agentCapabilities);
    this.harness.callbacks?.onConfigOptionUpdate(acpSessionId, configOptions, thinkingSupported);
  }

  // ---- Prompts

  /** Resolves when the turn has ended. Errors of the turn itself are reported to the callbacks. */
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

  /** Creates the request handler for one turn. */
  createRequestHandler(onRequestApproval: (prompt: ApprovalPrompt) => void): AcpRequestHandler {
    return createRequestHandler({
      permissions: this.permissions,
      getSessionId: (acpSessionId) => this.bindings.requestingSessionId(acpSessionId),
      getSessionCwd: (acpSessionId) => this.bindings.getSessionCwd(acpSessionId),
      host: this.host,
      terminalManager: this.terminalManager,
      onRequestApproval,
    });
  }

  /** Returns the open permission requests, so that a reloaded page can show them. */
  getPendingApprovals(): ApprovalPrompt[] {
    return this.permissions.prompts;
  }

  /** Returns the session that asked, or null if the request is no longer open or the session no longer bound. */
  resolveApproval(approvalId: string, kind: PermissionOptionKind, optionId?: string): string | null {
    return this.permissions.answer(approvalId, kind, optionId)?.sessionId ?? null;
  }

  /** Returns the session's open questions, so that a reloaded page can show them. */
  getPendingElicitations(sessionId: string): PendingElicitation[] {
    const acpSessionId = this.bindings.resolveAcpSessionId(sessionId);
    if (acpSessionId === undefined) return [];
    return this.bindings.sessionProvider(acpSessionId)?.getPendingElicitations(acpSessionId) ?? [];
  }

  /** Returns the open questions of all subagents, each with the id of the session that the subagent works for. */
  getPendingSubagentElicitations(): (PendingElicitation & { sessionId: string })[] {
    return this.bindings.allProviders
      .flatMap((provider) => provider.getPendingElicitations())
      .flatMap((question) => {
        const { subagentSessionId } = question.params;
        const sessionId = subagentSessionId && this.bindings.requestingSessionId(subagentSessionId);
        return sessionId ? [{ ...question, sessionId }] : [];
      });
  }

  /** Whether the agent waits for a permission or an answer. Questions from a turn that has ended don't count. */
  isWaitingForUser(sessionId: string): boolean {
    return (
      this.getPendingApprovals().some((request) => request.sessionId === sessionId) ||
      this.getPendingElicitations(sessionId).some(({ stale }) => !stale)
    );
  }

  getSubagentTitle(childSessionId: string): string | undefined {
    return this.bindings.findSubagentContext(childSessionId)?.title;
  }

  /** Returns the session that asked, or null if the question is no longer open or the session no longer bound. */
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
    return this.bindings
      .requireProvider('submitFeedback', acpSessionId)
      .submitFeedback(acpSessionId, sentiment, reason);
  }

  // ---- A session's options

  /** Returns false if the session already uses the model, or if the change didn't reach the agent. */
  setModel(acpSessionId: string, modelId: string): Promise<boolean> {
    return this.track('inFlightOptions', acpSessionId, () => this.sessionOptions.setModel(acpSessionId, modelId));
  }

  setSessionConfigOption(acpSessionId: string, option: ConfigOptionChange): Promise<boolean> {
    return this.track('inFlightOptions', acpSessionId, () => this.sessionOptions.set(acpSessionId, option));
  }

  /** Returns true if the session's options were updated. */
  readModelThinking(acpSessionId: string): Promise<boolean> {
    return this.sessionOptions.readThinking(acpSessionId);
  }

  /** Returns false if the level wasn't applied, or if a newer request has replaced this one. */
  setModelThinking(acpSessionId: string, modelId: string, value: string): Promise<boolean> {
    return this.sessionOptions.setThinking(acpSessionId, modelId, value);
  }

  // ---- Steering, compaction, titles

  /**
   * Sends a message into the running turn. The agent has accepted it if the status is "injected". Accepts either id.
   */
  async steer(id: string, text: string): Promise<SteerResult> {
    const { acpSessionId, provider } = this.bindings.requireSession('steer', id, 'steer');
    return provider.steer(acpSessionId, imageReferenceWireText(text));
  }

  /** Makes the agent drop the steers that it hasn't picked up. Call this only while it isn't working. */
  forgetSteers(sessionId: string): void {
    const acpSessionId = this.bindings.resolveAcpSessionId(sessionId);
    if (acpSessionId) this.bindings.sessionProvider(acpSessionId)?.forgetSteers(acpSessionId);
  }

  /** Returns all prompts and steers that the agent in the session's workspace has received. */
  remotePrompts(acpSessionId: string): readonly string[] {
    return this.bindings.remoteProvider(acpSessionId)?.prompts ?? [];
  }

  /** Accepts either id. */
  async compactSession(id: string, instructions?: string): Promise<CompactResult> {
    const { acpSessionId, provider } = this.bindings.requireSession('compactSession', id, 'compact');
    return this.track('inFlightCompacts', acpSessionId, () => provider.compact(acpSessionId, instructions));
  }

  /** Accepts either id. */
  async abortCompaction(id: string): Promise<CompactAbortResult> {
    const { acpSessionId, provider } = this.bindings.requireSession('abortCompaction', id, 'abort');
    return this.track('inFlightCompacts', acpSessionId, () => provider.abortCompaction(acpSessionId));
  }

  /** Called when the agent has finished the compaction but could not report it. */
  endCompaction(sessionId: string): void {
    const acpSessionId = this.bindings.resolveAcpSessionId(sessionId);
    if (acpSessionId) this.bindings.sessionProvider(acpSessionId)?.endCompaction(acpSessionId);
  }

  /** Sets the conversation's title in the agent's own log. Accepts either id. */
  async setSessionTitle(id: string, title: string): Promise<void> {
    const { acpSessionId, provider } = this.bindings.requireSession('setSessionTitle', id, 'rename');
    if (!this.bindings.remoteProvider(acpSessionId) && !isSetSessionTitleSupported(provider.agentCapabilities)) {
      throw new Error(`setSessionTitle: agent does not advertise ${EXT_SET_SESSION_TITLE_METHOD} (sessionId=${id})`);
    }
    await this.track('inFlightRenames', acpSessionId, () => provider.setSessionTitle(acpSessionId, title));
  }

  // ---- Ending a session's work

  /** Cancels the running turn; the session stays bound. */
  cancelTurn(acpSessionId: string): Promise<void> {
    return this.endings.cancelTurn(acpSessionId);
  }

  /** Whether the user has stopped the session's turn, but the agent may not have noticed it yet. */
  isStopped(acpSessionId: string): boolean {
    return this.bindings.sessionProvider(acpSessionId)?.isStopped(acpSessionId) ?? false;
  }

  /** Ends the session's requests to the user without answers. Accepts only the agent's id. */
  cancelRequests(acpSessionId: string): void {
    this.endings.cancelPermissionRequests(acpSessionId);
    this.bindings.sessionProvider(acpSessionId)?.releaseSessionRequests(acpSessionId);
  }

  /** Cancels the running turn and removes the binding; the agent keeps the conversation open. Accepts either id. */
  cancelSession(id: string): Promise<void> {
    return this.endings.cancelSession(id);
  }

  /** Closes the conversation in the agent and removes the binding. The conversation can be loaded again later. */
  async closeSession(sessionId: string, acpSessionId?: string): Promise<void> {
    try {
      await this.endings.closeSession(sessionId, acpSessionId);
    } finally {
      // The agent may have been compacting it, which delays a restart.
      void this.restartGate.maybeFirePendingRestart();
    }
  }

  /** Called when the agent in the session's workspace has exited, which also ends its unprompted turn. */
  remoteAgentEnded(sessionId: string): void {
    const acpSessionId = this.bindings.resolveAcpSessionId(sessionId);
    if (acpSessionId) this.endings.releaseAdoptedRuns([acpSessionId]);
  }

  // ---- What the agent offers in a folder

  ensureDiscoverySession(cwd: string): Promise<SessionState | null> {
    return this.discovery.ensure(cwd);
  }

  disposeDiscoverySession(cwd: string): void {
    this.discovery.dispose(cwd);
  }

  getProviderCapabilities(cwd: string): Promise<ProviderCapabilities> {
    return resolveProviderCapabilities((folder) => this.discovery.ensure(folder), cwd);
  }

  // ---- The agent's operations that don't belong to a session

  /** Doesn't start an agent: if none is running, nothing is supported. */
  async listResources(): Promise<ListResourcesResult> {
    return this.getProvider()?.listResources() ?? { supported: false, resources: [] };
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
    return this.onProvider((provider) => this.restartGate.track('inFlightImports', () => provider.importDiscover()));
  }

  importApply(selection: ImportSelection): Promise<ImportApplyResult> {
    return this.onProvider((provider) =>
      this.restartGate.track('inFlightImports', () => provider.importApply(selection)),
    );
  }

  /** Connects to the server once, which delays restarts. The server's sign-in may start unless `skipAuth` is true. */
  probeMcpServer(server: StoredMcpServer, serverName: string, skipAuth?: boolean): Promise<ProbeMcpServerResult> {
    const deps: McpProbeDeps = {
      gate: this.restartGate,
      getProvider: () => this.getProvider(),
      onProvider: (step) => this.onProvider(step),
    };
    return probeMcpServer(deps, server, serverName, skipAuth);
  }

  // ---- Restart and shutdown

  /** If the agent's executable or environment has changed, restarts it once nothing is in flight. Never rejects. */
  async followConfig(): Promise<void> {
    if (!this.harness.isOutdated()) return;
    this.restartGate.setPendingRestart();
    await this.restartGate.maybeFirePendingRestart();
  }

  /** Delays restarts during a local session's call to the agent. Sessions in remote workspaces don't matter. */
  private track<T>(kind: BusyWork, acpSessionId: string, step: () => Promise<T>): Promise<T> {
    return this.isRemoteSession(acpSessionId) ? step() : this.restartGate.track(kind, step);
  }

  /** Resolves the next time the agent is stopped, for a restart or on exit. */
  nextStop(): Promise<void> {
    return new Promise((resolve) => this.waitingForStop.push(resolve));
  }

  /** Called on exit: disconnects the remote sessions, whose agents continue working, and stops the local agent. */
  async dispose(): Promise<void> {
    const { registry, remoteSessionAttach } = this.options;
    this.endings.releaseAdoptedRuns(registry.remoteIds());
    remoteSessionAttach?.stopAll();
    await this.stopHarness();
  }

  /** Also forgets every session that the agent had open. */
  private async stopHarness(): Promise<void> {
    // Clear this before waiting: a single sign-on that begins while the process ends belongs to the next agent.
    this.signIn.ssoFlow.clear();
    try {
      await this.harness.dispose();
    } finally {
      for (const resolve of this.waitingForStop.splice(0)) resolve();
    }
  }
}

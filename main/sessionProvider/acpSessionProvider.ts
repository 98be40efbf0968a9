// The client of one local harness: starts it on first need, keeps what it declares about itself, opens sessions and
// runs prompts in them, and turns a lost connection into answers for everybody who waits. The next operation that
// needs the harness starts a new one.
import { mkdir } from 'node:fs/promises';
import {
  PROTOCOL_VERSION,
  type AgentCapabilities,
  type AuthMethod,
  type ClientApp,
  type ContentBlock,
  type Implementation,
  type InitializeRequest,
  type InitializeResponse,
  type LoadSessionResponse,
  type NewSessionResponse,
  type SetSessionConfigOptionResponse,
} from '@agentclientprotocol/sdk';
import { isModelThinkingSupported, vendorMeta } from '@/shared/acp/capabilities';
import { AGENT_CAPABILITY, AUTH_METHOD_AGENT, CLIENT_OPT_INS, VENDOR_KEY } from '@/shared/acp/vendor';
import { APP_NAME } from '@/shared/constants/app';
import { AuthAbortedError, AuthInProgressError } from '../core/errors';
import { createLogger } from '../core/logging';
import { createPeer, type AcpPeer } from './acpPeer';
import { buildClient } from './clientRequests';
import { resolveNodeBinDir, resolveTavrinSkillsDir } from './harnessLaunch';
import {
  buildHarnessEnv,
  getStartupDiagnostics,
  hasExited,
  stopProcess,
  waitForStartupExit,
  type HarnessProcess,
} from './harnessProcess';
import {
  cancelAllSessionTreeRequests,
  cancelSessionTreeRequests,
  rejectWaiting,
  takeWaiting,
  type AcpClientDeps,
  type WaitingElicitation,
  type WaitingRequest,
} from './pendingRequests';
import { runSendMessageFlow } from './sendFlow';
import { NOT_CONNECTED, SessionLifecycle } from './sessionLifecycle';
import { ingestTodoCall } from './sessionUpdates';
import { StreamCallbackRouter } from './streamRouter';
import { SubagentRegistry } from './subagentRegistry';
import { SubagentRequestLifecycle } from './subagentReplay';
import type { TurnCompleteTracker } from './turnCompleteTracker';
import type {
  AcpConnection,
  AcpRequestHandler,
  CliStatus,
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
} from './types';
import { HarnessVendorMethods } from './vendorMethods';

const log = createLogger('acp');

/** The version under which the harness knows this client. */
const CLIENT_VERSION = '0.7.1';
const INITIALIZATION_FAILED = 'Harness initialization failed';
/** How long the last output of an ended process may take to arrive. */
const LAST_OUTPUT_WAIT_MS = 1_000;

export class AcpSessionProvider extends HarnessVendorMethods implements LocalSessionProvider {
  private process: HarnessProcess | null = null;
  private connection: AcpConnection | null = null;
  private ready = false;
  private processExited = false;
  private activeTurnCount = 0;
  private initPromise: Promise<void> | null = null;
  /** Gives up a start that is under way. */
  private startController: AbortController | null = null;
  private abortListener: (() => void) | null = null;
  private authAbortController: AbortController | null = null;
  /** The end of every process that was stopped; false once one has survived. */
  private stopped: Promise<boolean> = Promise.resolve(true);

  agentInfo: Implementation | null = null;
  agentCapabilities: AgentCapabilities | null = null;
  authMethods: AuthMethod[] = [];
  harnessStartupError: string | undefined;
  protected _ssoAdvertised = false;
  protected _ssoCredentialAdvertised = false;

  private readonly requestHandlersBySession = new Map<string, AcpRequestHandler>();
  private readonly streamRouter = new StreamCallbackRouter();
  private readonly subagents = new SubagentRegistry();
  private readonly trackersBySession = new Map<string, TurnCompleteTracker>();
  private readonly elicitationResolvers = new Map<string, WaitingElicitation>();
  private readonly extMethodResolvers = new Map<string, WaitingRequest<unknown>>();
  private readonly callbacks: SessionCallbacks;
  private readonly subagentReplay: SubagentRequestLifecycle;
  private readonly lifecycle: SessionLifecycle;
  private readonly command: string;
  private readonly env: Record<string, string>;
  private readonly statsKey: string;

  constructor(
    { vexel }: HarnessConfig,
    private readonly cwd: string,
    callbacks: SessionCallbacks,
    private readonly isPackaged: boolean,
    private readonly options: LocalProviderOptions,
  ) {
    super();
    this.command = vexel.executablePath;
    this.env = buildHarnessEnv(vexel.env, resolveNodeBinDir());
    this.statsKey = JSON.stringify({ exec: vexel.executablePath, env: vexel.env ?? {}, cwd });
    this.callbacks = {
      ...callbacks,
      onConfigOptionUpdate: (sessionId, configOptions) =>
        callbacks.onConfigOptionUpdate(sessionId, configOptions, isModelThinkingSupported(this.agentCapabilities)),
    };
    this.subagentReplay = new SubagentRequestLifecycle(this.subagents, callbacks);
    this.lifecycle = new SessionLifecycle({
      getConnection: () => this.connection,
      ensureInitialized: () => this.ensureInitialized(),
      getAgentCapabilities: () => this.agentCapabilities,
      requestHandlersBySession: this.requestHandlersBySession,
      streamRouter: this.streamRouter,
      trackersBySession: this.trackersBySession,
      subagents: this.subagents,
      subagentReplay: this.subagentReplay,
    });
  }

  // ---- State

  get isRunning(): boolean {
    return this.process !== null;
  }

  isReady(): boolean {
    return this.ready;
  }

  getProcessInfo(): HarnessProcessInfo {
    const pid = this.process?.pid;
    if (!this.process || this.processExited) return { running: false, memory: null };
    return { running: true, pid, memory: pid === undefined ? null : (this.options.readProcessMemory?.(pid) ?? null) };
  }

  /** While true, the harness must not be restarted. */
  hasActiveWork(): boolean {
    const waits = [...this.elicitationResolvers.values(), ...this.extMethodResolvers.values()].some(({ stale }) => !stale);
    return this.activeTurnCount > 0 || waits || this.authAbortController !== null;
  }

  requireConnection(): AcpConnection {
    if (!this.connection) throw new Error(NOT_CONNECTED);
    return this.connection;
  }

  emitCliStatus(status: CliStatus): void {
    try {
      this.callbacks.onCliStatus?.(status);
    } catch (error) {
      log.error('cliStatus listener threw', error);
    }
  }

  emitReadiness(ready: boolean): void {
    try {
      this.callbacks.onReadiness?.(ready);
    } catch (error) {
      log.error('readiness listener threw', error);
    }
  }

  // ---- Starting and losing the harness

  ensureInitialized(): Promise<void> {
    if (this.ready) return Promise.resolve();
    this.initPromise ??= this.initialize().finally(() => {
      this.initPromise = null;
    });
    return this.initPromise;
  }

  private async initialize(): Promise<void> {
    log.info('initializing');
    const startedAt = Date.now();
    const start = new AbortController();
    this.startController = start;
    let child: HarnessProcess | undefined;
    try {
      const peer = await this.createPeer(start.signal);
      child = peer.process;
      this.adoptPeer(peer);
      start.signal.throwIfAborted();
      this.readDeclarations(await peer.connection.initialize(this.initializeParams()));
      // Disposed while it answered.
      start.signal.throwIfAborted();
    } catch (error) {
      if (child) await waitForStartupExit(child);
      const { exitCode, signal } = child ? getStartupDiagnostics(child) : { exitCode: null, signal: null };
      this.harnessStartupError = `${INITIALIZATION_FAILED}; exit code: ${exitCode ?? 'unknown'}; signal: ${signal ?? 'none'}`;
      log.error(`initialize failed — ${this.harnessStartupError}`, new Error(INITIALIZATION_FAILED, { cause: error }));
      void this.dispose();
      throw new Error(`${this.harnessStartupError}. Run the Vexel CLI in a terminal to see why.`, { cause: error });
    }
    this.harnessStartupError = undefined;
    this.ready = true;
    this.emitReadiness(true);
    log.info(`initialized (${Date.now() - startedAt}ms) capabilities=${JSON.stringify(this.agentCapabilities)}`);
  }

  private initializeParams(): InitializeRequest {
    return {
      protocolVersion: PROTOCOL_VERSION,
      clientInfo: { name: 'vexel-tavrin', title: APP_NAME, version: CLIENT_VERSION },
      clientCapabilities: {
        fs: { readTextFile: true, writeTextFile: true },
        terminal: true,
        ...(this.options.subagents && { subagents: {} }),
        ...(this.options.elicitation && { elicitation: { form: {} } }),
        _meta: { [VENDOR_KEY]: CLIENT_OPT_INS },
      },
    };
  }

  private readDeclarations({ agentCapabilities, agentInfo, authMethods, _meta }: InitializeResponse): void {
    this.agentCapabilities = agentCapabilities ?? null;
    this.agentInfo = agentInfo ?? null;
    this.authMethods = authMethods ?? [];
    const declares = (flag: string): boolean =>
      [_meta, agentCapabilities?._meta].some((meta) => vendorMeta(meta)[flag] === true);
    this._ssoAdvertised = declares(AGENT_CAPABILITY.sso);
    this._ssoCredentialAdvertised = declares(AGENT_CAPABILITY.ssoCredential);
  }

  private async createPeer(signal: AbortSignal): Promise<AcpPeer> {
    const userSkillsDir = await this.prepareUserSkillsDir();
    return createPeer({
      command: this.command,
      cwd: this.cwd,
      env: this.env,
      targetOptions: {
        isExperimental: !this.isPackaged && process.env.VEXEL_ENABLE_EXPERIMENTAL_FEATURES === '1',
        additionalSkillsPaths: [resolveTavrinSkillsDir(), ...userSkillsDir],
      },
      onStatus: (status) => this.emitCliStatus(status),
      buildClient: () => this.buildClient(),
      statsKey: this.statsKey,
      transportStats: this.options.transportStats,
      signal,
    });
  }

  private async prepareUserSkillsDir(): Promise<string[]> {
    const dir = this.options.userSkillsDir;
    try {
      await mkdir(dir, { recursive: true });
      return [dir];
    } catch (error) {
      const consequence = 'continuing with only the bundled Tavrin skills root; check the directory is writable';
      log.warn(`[acpSessionProvider] cannot create the Tavrin skills root at "${dir}"; ${consequence}`, error);
      return [];
    }
  }

  private adoptPeer({ process: child, connection }: AcpPeer): void {
    this.process = child;
    this.processExited = false;
    this.connection = connection;
    this.abortListener = () => this.handleConnectionLoss();
    connection.signal.addEventListener('abort', this.abortListener, { once: true });

    const onExit = (): void => {
      if (this.process === child) this.processExited = true;
      if (child.pid !== undefined) this.options.forgetProcessMemory?.(child.pid);
      // What the harness wrote last may still be on its way, and its end closes the connection. A program that the
      // harness left behind can hold the pipe open, though.
      setTimeout(() => {
        if (this.process === child) this.handleConnectionLoss();
      }, LAST_OUTPUT_WAIT_MS).unref();
    };
    if (hasExited(child)) onExit();
    else child.once('exit', onExit);
  }

  handleConnectionLoss(): void {
    try {
      cancelAllSessionTreeRequests(this.clientDeps);
      this.callbacks.onConnectionLost?.(this.streamRouter.sessionIds);
      for (const parent of this.subagents.parentSessionIds) this.callbacks.onSubagentDisconnected(parent);
    } catch (error) {
      log.error('connection loss listener threw', error);
    } finally {
      void this.dispose();
    }
  }

  /** Waits for processes that were stopped before, too: a lost connection does not mean that its process is gone. */
  async dispose(): Promise<boolean> {
    this.startController?.abort(new Error('acp provider shut down'));
    this.ready = false;
    this.emitReadiness(false);
    log.info('dispose');

    // The coming close is wanted and no loss.
    if (this.connection && this.abortListener) this.connection.signal.removeEventListener('abort', this.abortListener);
    this.abortListener = null;
    cancelAllSessionTreeRequests(this.clientDeps);
    rejectWaiting(this.clientDeps, new Error('acp provider shut down'));
    this.streamRouter.clearAll();
    this.requestHandlersBySession.clear();
    const child = this.process;
    this.process = null;
    this.connection = null;
    if (child) this.stopped = Promise.all([this.stopped, stopProcess(child)]).then((gone) => gone.every(Boolean));
    return this.stopped;
  }

  // ---- Sessions

  newSession(cwd: string, options?: OpenSessionOptions): Promise<NewSessionResponse> {
    return this.lifecycle.newSession(cwd, options);
  }

  loadSession(sessionId: string, cwd: string, options?: OpenSessionOptions, replayAttempt?: number): Promise<LoadSessionResponse> {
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
      cancelSessionTreeRequests(this.clientDeps, sessionId);
      await this.lifecycle.closeSession(sessionId);
    } finally {
      for (const id of [sessionId, ...this.subagents.childSessionIds(sessionId)]) this.releaseSessionRequests(id);
      this.subagents.clearParent(sessionId);
    }
  }

  /** The session must be open already: a prompt never starts the harness. */
  async sendMessage(sessionId: string, contentBlocks: ContentBlock[], callbacks: StreamCallbacks): Promise<void> {
    const connection = this.requireConnection();
    this.activeTurnCount += 1;
    try {
      const { streamRouter, trackersBySession } = this;
      await runSendMessageFlow({ streamRouter, trackersBySession }, connection, { sessionId, contentBlocks, callbacks });
    } finally {
      this.markSessionRequestsStale(sessionId);
      this.activeTurnCount -= 1;
    }
  }

  attachSessionStream(sessionId: string, callbacks: StreamCallbacks): void {
    this.streamRouter.attachSessionOwned(sessionId, callbacks);
  }

  /** A session with subagents keeps its handler between turns, since they go on asking. */
  setRequestHandler(sessionId: string, handler: AcpRequestHandler | null): void {
    if (handler) this.requestHandlersBySession.set(sessionId, handler);
    else if (!this.subagents.hasParentSession(sessionId)) this.requestHandlersBySession.delete(sessionId);
  }

  getSubagentContext(childSessionId: string): SubagentContext | undefined {
    const parentSessionId = this.subagents.getParentSessionId(childSessionId);
    if (parentSessionId === undefined) return undefined;
    return { parentSessionId, cwd: this.subagents.getLatestUpdate(childSessionId)?.cwd };
  }

  nextSubagentReplayAttempt(parentSessionId: string): number {
    return this.subagentReplay.nextAttempt(parentSessionId);
  }

  discardPendingSubagentReplay(parentSessionId: string, replayAttempt: number): void {
    this.subagentReplay.discard(parentSessionId, replayAttempt);
  }

  ingestTodoToolCall(sessionId: string, toolName: string, rawOutput: unknown): void {
    ingestTodoCall((id, todos) => this.callbacks.onTodosUpdate(id, todos), sessionId, toolName, rawOutput);
  }

  // ---- Requests of the harness

  /** What the handler table works on; it outlives each connection. */
  private get clientDeps(): AcpClientDeps {
    return {
      requestHandlersBySession: this.requestHandlersBySession,
      callbacks: this.callbacks,
      streamRouter: this.streamRouter,
      subagents: this.subagents,
      subagentReplay: this.subagentReplay,
      elicitationResolvers: this.elicitationResolvers,
      extMethodResolvers: this.extMethodResolvers,
    };
  }

  buildClient(): ClientApp {
    return buildClient(this.clientDeps);
  }

  getPendingElicitations(sessionId: string): PendingElicitation[] {
    return [...this.elicitationResolvers]
      .filter(([, { acpSessionId, stale }]) => !stale && (this.subagents.getParentSessionId(acpSessionId) ?? acpSessionId) === sessionId)
      .map(([requestId, { params }]) => ({ requestId, params }));
  }

  resolveElicitation(requestId: string, reply: ElicitationReply): string | null {
    const waiting = takeWaiting(this.elicitationResolvers, requestId);
    waiting?.resolve(reply);
    return waiting?.acpSessionId ?? null;
  }

  rejectElicitation(requestId: string, error: Error): boolean {
    const waiting = takeWaiting(this.elicitationResolvers, requestId);
    waiting?.reject(error);
    return waiting !== undefined;
  }

  resolveExtMethod(requestId: string, payload: unknown): boolean {
    const waiting = takeWaiting(this.extMethodResolvers, requestId);
    waiting?.resolve(payload);
    return waiting !== undefined;
  }

  rejectExtMethod(requestId: string, error: Error): boolean {
    const waiting = takeWaiting(this.extMethodResolvers, requestId);
    waiting?.reject(error);
    return waiting !== undefined;
  }

  markSessionRequestsStale(sessionId: string): void {
    const fresh = [...this.elicitationResolvers.values(), ...this.extMethodResolvers.values()].filter(
      ({ acpSessionId, stale }) => acpSessionId === sessionId && !stale,
    );
    for (const waiting of fresh) waiting.stale = true;
    if (fresh.length > 0) log.warn(`marked ${fresh.length} elicitation/extMethod resolver(s) stale for session ${sessionId}`);
  }

  releaseSessionRequests(sessionId: string): void {
    const count = rejectWaiting(this.clientDeps, new Error(`session closed (${sessionId})`), sessionId);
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
    await this.ensureInitialized();
    if (signal.aborted) throw authenticateAborted();
    await this.requireConnection().authenticate({ methodId });
  }

  cancelAuthenticate(): void {
    this.authAbortController?.abort();
  }

  async logout(): Promise<void> {
    await this.ensureInitialized();
    await this.requireConnection().logout({});
  }
}

function authenticateAborted(): AuthAbortedError {
  const error = new AuthAbortedError('Authenticate aborted');
  error.name = 'AbortError';
  return error;
}

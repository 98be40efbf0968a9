// The client of one local agent: opens sessions, runs prompts, and keeps the agent's open requests. If the connection
// is lost, everything that waits for an answer gets an error.
import type {
  AgentCapabilities,
  AuthMethod,
  ContentBlock,
  LoadSessionResponse,
  NewSessionResponse,
} from '@agentclientprotocol/sdk';
import { AuthAbortedError, AuthInProgressError } from '@/main/core/errors';
import { createLogger } from '@/main/core/logging';
import { HARNESS_STOPPED } from '@/shared/acp/connectionClosed';
import { AUTH_METHOD_AGENT } from '@/shared/acp/vendor';
import type {
  HarnessConfig,
  HarnessProcessInfo,
  LocalProviderOptions,
  LocalSessionProvider,
  OpenSessionOptions,
  SessionCallbacks,
  StreamCallbacks,
} from '../types';
import { buildLocalClient } from './machineRequests';
import { HarnessConnection } from './harnessConnection';
import { cancelAllSessionTreeRequests, cancelSessionTreeRequests, rejectElicitations } from './pendingRequests';
import { SessionLifecycle } from './sessionLifecycle';
import { HarnessVendorMethods } from './vendorMethods';

const log = createLogger('acp');

export class AcpSessionProvider extends HarnessVendorMethods implements LocalSessionProvider {
  protected readonly harness: HarnessConnection;
  private readonly lifecycle: SessionLifecycle;
  private activeTurnCount = 0;
  private authAbortController: AbortController | null = null;

  constructor(
    config: HarnessConfig,
    cwd: string,
    callbacks: SessionCallbacks,
    isPackaged: boolean,
    options: LocalProviderOptions,
  ) {
    super('acpSessionProvider', callbacks);
    this.harness = new HarnessConnection({
      ...options,
      config,
      cwd,
      isPackaged,
      buildClient: () => buildLocalClient(this.deps),
      onCliStatus: (status) => callbacks.onCliStatus?.(status),
      onReadiness: (ready) => callbacks.onReadiness?.(ready),
      onLost: () => this.reportConnectionLoss(),
      onClosed: () => this.releaseAll(),
    });
    this.lifecycle = new SessionLifecycle(this.harness, this.deps.subagentReplay);
  }

  // ---- The agent

  get agentCapabilities(): AgentCapabilities | null {
    return this.harness.agentCapabilities;
  }

  get authMethods(): AuthMethod[] {
    return this.harness.authMethods;
  }

  isReady(): boolean {
    return this.harness.isReady();
  }

  getProcessInfo(): HarnessProcessInfo {
    return this.harness.getProcessInfo();
  }

  /** While this is true, the agent must not be restarted. */
  hasActiveWork(): boolean {
    const isWaiting = this.freshElicitations.length > 0 || this.authAbortController !== null;
    return isWaiting || this.activeTurnCount > 0 || this.compactions.isRunning;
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

  private reportConnectionLoss(): void {
    cancelAllSessionTreeRequests(this.deps);
    this.deps.callbacks.onConnectionLost?.(this.deps.streamRouter.sessionIds);
    for (const id of this.compactions.sessionIds) this.compactions.forget(id, { errorMessage: HARNESS_STOPPED });
    this.disconnectSubagents();
  }

  /** Doesn't dispose the trackers of running turns: with a disposed tracker, a turn counts as cancelled, not failed. */
  private releaseAll(): void {
    cancelAllSessionTreeRequests(this.deps);
    rejectElicitations(this.deps, new Error('acp provider shut down'));
    this.deps.streamRouter.clearAll();
    this.deps.requestHandlersBySession.clear();
    for (const id of this.compactions.sessionIds) this.compactions.forget(id);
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

  async closeSession(sessionId: string): Promise<void> {
    try {
      cancelSessionTreeRequests(this.deps, sessionId);
      await this.lifecycle.closeSession(sessionId);
    } finally {
      this.detachSession(sessionId);
    }
  }

  /** The session must already be open, because sending a prompt never starts the agent. */
  async sendMessage(sessionId: string, contentBlocks: ContentBlock[], callbacks: StreamCallbacks): Promise<void> {
    const connection = this.harness.requireConnection();
    this.activeTurnCount += 1;
    try {
      await this.runPrompt(connection, { sessionId, contentBlocks, callbacks });
    } finally {
      this.markElicitationsStale(sessionId);
      this.activeTurnCount -= 1;
    }
  }

  private markElicitationsStale(sessionId: string): void {
    const fresh = this.freshElicitations.filter(({ acpSessionId }) => acpSessionId === sessionId);
    for (const waiting of fresh) waiting.stale = true;
    if (fresh.length > 0) log.warn(`marked ${fresh.length} elicitation resolver(s) stale for session ${sessionId}`);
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
      // The agent isn't notified of the cancellation; its late answer is ignored.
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

// One local harness from its start to its end: the process, the connection to it, and what it has declared about
// itself. It starts on first need, and again after it was lost or stopped.
import {
  PROTOCOL_VERSION,
  type AgentCapabilities,
  type AuthMethod,
  type ClientApp,
  type InitializeRequest,
  type InitializeResponse,
} from '@agentclientprotocol/sdk';
import { clearProcessMemoryCache, readProcessMemory } from '@/main/core/diagnostics/memory/harnessMemory';
import { StartAbandonedError } from '@/main/core/errors';
import { createLogger } from '@/main/core/logging';
import { makePrivateDir } from '@/main/core/privateFiles';
import { vendorMeta } from '@/shared/acp/capabilities';
import { AGENT_CAPABILITY, CLIENT_OPT_INS, VENDOR_KEY } from '@/shared/acp/vendor';
import { resolveNodeBinDir, resolveTavrinSkillsDir } from '../process/harnessLaunch';
import {
  buildHarnessEnv,
  getStartupDiagnostics,
  hasExited,
  stopProcess,
  waitForStartupExit,
  type HarnessProcess,
} from '../process/harnessProcess';
import type { AcpConnection, CliStatus, HarnessConfig, HarnessProcessInfo, LocalProviderOptions } from '../types';
import { createPeer, type AcpPeer } from './acpPeer';
import { CLIENT_INFO } from './clientRequests';

const log = createLogger('acp');

const INITIALIZATION_FAILED = 'Harness initialization failed';
/** How long the last output of an ended process may take to arrive. */
const LAST_OUTPUT_WAIT_MS = 1_000;

export const SHUT_DOWN = 'acp provider shut down';

export interface HarnessConnectionDeps extends LocalProviderOptions {
  config: HarnessConfig;
  /** Of the process; each session has its own. */
  cwd: string;
  isPackaged: boolean;
  /** The handlers of the harness's requests and notifications, for each new process. */
  buildClient(): ClientApp;
  onCliStatus(status: CliStatus): void;
  onReadiness(ready: boolean): void;
  /** The harness went away by itself; `onClosed` follows. */
  onLost(): void;
  /** Nothing that waits can be answered any more. */
  onClosed(): void;
}

export class HarnessConnection {
  // What the harness declared last; it stays until the next one has answered.
  agentCapabilities: AgentCapabilities | null = null;
  authMethods: AuthMethod[] = [];
  ssoAdvertised = false;
  ssoCredentialAdvertised = false;
  /** About the last failed start, until the next successful one. */
  harnessStartupError: string | undefined;

  private peer: AcpPeer | null = null;
  private ready = false;
  private initPromise: Promise<void> | null = null;
  /** Gives up a start that is under way. */
  private startController: AbortController | null = null;
  /** The end of every process that was stopped; false once one has survived. */
  private stopped: Promise<boolean> = Promise.resolve(true);
  private readonly env: Record<string, string>;

  constructor(private readonly deps: HarnessConnectionDeps) {
    this.env = buildHarnessEnv(deps.config.vexel.env, resolveNodeBinDir());
  }

  get connection(): AcpConnection | null {
    return this.peer?.connection ?? null;
  }

  /** Never starts the harness. */
  requireConnection(): AcpConnection {
    if (!this.peer) throw new Error('Connection not initialized');
    return this.peer.connection;
  }

  /** For what may be the first to need the harness. */
  async connect(): Promise<AcpConnection> {
    await this.ensureInitialized();
    return this.requireConnection();
  }

  isReady(): boolean {
    return this.ready;
  }

  getProcessInfo(): HarnessProcessInfo {
    const child = this.peer?.process;
    if (!child?.pid || hasExited(child)) return { running: false, memory: null };
    return { running: true, pid: child.pid, memory: readProcessMemory(child.pid) };
  }

  // ---- Starting

  /** Callers who come while it starts share that start. */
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
    this.startController = new AbortController();
    const { signal } = this.startController;
    let peer: AcpPeer | undefined;
    try {
      peer = await this.createPeer(signal);
      this.adopt(peer);
      signal.throwIfAborted();
      this.readDeclarations(await peer.connection.initialize(initializeParams()));
      // Stopped while it answered.
      signal.throwIfAborted();
    } catch (cause) {
      const reason = await describeFailedStart(peer?.process);
      this.harnessStartupError = reason;
      const isAbandoned = signal.aborted;
      log[isAbandoned ? 'info' : 'error'](`initialize failed — ${reason}`, new Error(INITIALIZATION_FAILED, { cause }));
      void this.dispose();
      const FailedStart = isAbandoned ? StartAbandonedError : Error;
      throw new FailedStart(`${reason}. Run the Vexel CLI in a terminal to see why.`, { cause });
    }
    this.harnessStartupError = undefined;
    this.setReady(true);
    log.info(`initialized (${Date.now() - startedAt}ms) capabilities=${JSON.stringify(this.agentCapabilities)}`);
  }

  private async createPeer(signal: AbortSignal): Promise<AcpPeer> {
    const { config, cwd, isPackaged, userSkillsDir, buildClient, onCliStatus } = this.deps;
    return createPeer({
      command: config.vexel.executablePath,
      cwd,
      env: this.env,
      targetOptions: {
        isExperimental: !isPackaged && process.env.VEXEL_ENABLE_EXPERIMENTAL_FEATURES === '1',
        additionalSkillsPaths: await prepareSkillsDirs(userSkillsDir),
      },
      onStatus: (status) => tell('cliStatus', () => onCliStatus(status)),
      buildClient,
      signal,
    });
  }

  private readDeclarations({ agentCapabilities, authMethods, _meta }: InitializeResponse): void {
    this.agentCapabilities = agentCapabilities ?? null;
    this.authMethods = authMethods ?? [];
    const declares = (flag: string): boolean =>
      [_meta, agentCapabilities?._meta].some((meta) => vendorMeta(meta)[flag] === true);
    this.ssoAdvertised = declares(AGENT_CAPABILITY.sso);
    this.ssoCredentialAdvertised = declares(AGENT_CAPABILITY.ssoCredential);
  }

  private setReady(ready: boolean): void {
    this.ready = ready;
    tell('readiness', () => this.deps.onReadiness(ready));
  }

  // ---- Ending

  private adopt(peer: AcpPeer): void {
    this.peer = peer;
    // The end of one that was stopped or lost already is no news.
    const onEnd = (): void => {
      if (this.peer === peer) this.handleConnectionLoss();
    };
    peer.connection.signal.addEventListener('abort', onEnd, { once: true });
    peer.process.once('exit', () => clearProcessMemoryCache(peer.process.pid!));
    // What the harness wrote last may still be on its way, and its end closes the connection. A program that the
    // harness left behind can hold the pipe open, though.
    const onExit = () => setTimeout(onEnd, LAST_OUTPUT_WAIT_MS).unref();
    if (hasExited(peer.process)) onExit();
    else peer.process.once('exit', onExit);
  }

  handleConnectionLoss(): void {
    log.warn('the harness has ended by itself');
    tell('connection loss', this.deps.onLost);
    void this.dispose();
  }

  /** Waits for processes that were stopped before, too: a lost connection does not mean that its process is gone. */
  async dispose(): Promise<boolean> {
    this.startController?.abort(new Error(SHUT_DOWN));
    this.setReady(false);
    log.info('dispose');
    tell('close', this.deps.onClosed);
    const child = this.peer?.process;
    this.peer = null;
    if (child) this.stopped = Promise.all([this.stopped, stopProcess(child)]).then((gone) => gone.every(Boolean));
    const { stopped, initPromise } = this;
    // A start that is under way gives up, and touches nothing more after that.
    await initPromise?.catch(() => {});
    return stopped;
  }
}

/** A listener's trouble must neither fail a start nor leave a process running. */
function tell(what: string, listener: () => void): void {
  try {
    listener();
  } catch (error) {
    log.error(`${what} listener threw`, error);
  }
}

function initializeParams(): InitializeRequest {
  return {
    protocolVersion: PROTOCOL_VERSION,
    clientInfo: CLIENT_INFO,
    clientCapabilities: {
      fs: { readTextFile: true, writeTextFile: true },
      terminal: true,
      subagents: {},
      elicitation: { form: {} },
      _meta: { [VENDOR_KEY]: CLIENT_OPT_INS },
    },
  };
}

/** The application's own skills, then the user's, whose folder is created when it is missing. */
async function prepareSkillsDirs(userSkillsDir: string): Promise<string[]> {
  try {
    await makePrivateDir(userSkillsDir);
    return [resolveTavrinSkillsDir(), userSkillsDir];
  } catch (error) {
    const consequence = 'continuing with only the bundled Tavrin skills root; check the directory is writable';
    log.warn(`[acpSessionProvider] cannot create the Tavrin skills root at "${userSkillsDir}"; ${consequence}`, error);
    return [resolveTavrinSkillsDir()];
  }
}

async function describeFailedStart(child: HarnessProcess | undefined): Promise<string> {
  if (child) await waitForStartupExit(child);
  const { exitCode, signal } = getStartupDiagnostics(child);
  return `${INITIALIZATION_FAILED}; exit code: ${exitCode ?? 'unknown'}; signal: ${signal ?? 'none'}`;
}

// The lifecycle of one local agent: its process, the connection to it, and its declared capabilities. The agent starts
// when it is first needed, and again after it was lost or stopped.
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
import { signalProcessGroup } from '@/main/core/processGroup';
import { withDeadline } from '@/main/core/withDeadline';
import { vendorMeta } from '@/shared/acp/capabilities';
import { HARNESS_RESTARTED, HARNESS_STOPPED } from '@/shared/acp/connectionClosed';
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
/** If the agent hasn't answered by then, it hangs. Without a limit, every session would wait for it forever. */
export const INITIALIZE_TIMEOUT_MS = 60_000;
/** How long to wait for the last output of a process that has exited. */
const LAST_OUTPUT_WAIT_MS = 1_000;

export interface HarnessConnectionDeps extends LocalProviderOptions {
  config: HarnessConfig;
  /** The working directory of the process; each session has its own. */
  cwd: string;
  isPackaged: boolean;
  /** Creates the handlers of the agent's requests and notifications for each new process. */
  buildClient(): ClientApp;
  onCliStatus(status: CliStatus): void;
  onReadiness(ready: boolean): void;
  /** Called when the agent has exited by itself; `onClosed` follows. */
  onLost(): void;
  /** Called when pending requests can no longer be answered. */
  onClosed(): void;
}

export class HarnessConnection {
  // What the agent declared when it started. These values are kept after it has stopped, until the next one starts.
  agentCapabilities: AgentCapabilities | null = null;
  authMethods: AuthMethod[] = [];
  ssoAdvertised = false;
  ssoCredentialAdvertised = false;
  /** Describes the last failed start, until a start succeeds. */
  harnessStartupError: string | undefined;

  private peer: AcpPeer | null = null;
  private ready = false;
  private initPromise: Promise<void> | null = null;
  /** Cancels a start that is in progress. */
  private startController: AbortController | null = null;
  /** Resolves when all stopped processes have exited, or to false if one of them didn't. */
  private stopped: Promise<boolean> = Promise.resolve(true);
  private readonly env: Record<string, string>;

  constructor(private readonly deps: HarnessConnectionDeps) {
    this.env = buildHarnessEnv(deps.config.vexel.env, resolveNodeBinDir());
  }

  get connection(): AcpConnection | null {
    return this.peer?.connection ?? null;
  }

  /** Never starts the agent. */
  requireConnection(): AcpConnection {
    if (!this.peer) throw new Error('Connection not initialized');
    return this.peer.connection;
  }

  /** For operations that may be the first to need the agent. */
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

  /** Callers that arrive during a start share it. */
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
      const answer = peer.connection.initialize(initializeParams());
      this.readDeclarations(await withDeadline(INITIALIZE_TIMEOUT_MS, answer, 'no answer'));
      // The agent may have been stopped while it was answering.
      signal.throwIfAborted();
    } catch (cause) {
      const reason = await describeFailedStart(peer?.process);
      const isAbandoned = signal.reason instanceof StartAbandonedError;
      if (!isAbandoned) this.harnessStartupError = reason;
      log[isAbandoned ? 'info' : 'error'](`initialize failed — ${reason}`, new Error(INITIALIZATION_FAILED, { cause }));
      // If the agent hangs, what it has started may hang too, and would outlive the application.
      void this.dispose().then(() => peer && signalProcessGroup(peer.process, 'SIGKILL'));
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
      onStatus: (status) => notify('cliStatus', () => onCliStatus(status)),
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
    notify('readiness', () => this.deps.onReadiness(ready));
  }

  // ---- Ending

  private adopt(peer: AcpPeer): void {
    this.peer = peer;
    // Ignore the end of an agent that was already stopped or lost.
    const onEnd = (): void => {
      if (this.peer === peer) this.handleConnectionLoss();
    };
    peer.connection.signal.addEventListener('abort', onEnd, { once: true });
    peer.process.once('exit', () => clearProcessMemoryCache(peer.process.pid!));
    // The last output may arrive after the exit, and the end of the output closes the connection. A program that the
    // agent left running can keep the pipe open, though, so don't wait for long.
    const onExit = () => setTimeout(onEnd, LAST_OUTPUT_WAIT_MS).unref();
    if (hasExited(peer.process)) onExit();
    else peer.process.once('exit', onExit);
  }

  handleConnectionLoss(): void {
    log.warn('the agent exited by itself');
    notify('connection loss', this.deps.onLost);
    void this.dispose(new Error(HARNESS_STOPPED));
  }

  /**
   * Also waits for processes that were stopped earlier, because a process can outlive its connection. Pending requests
   * fail with the given reason.
   */
  async dispose(reason: Error = new StartAbandonedError(HARNESS_RESTARTED)): Promise<boolean> {
    this.startController?.abort(reason);
    this.setReady(false);
    log.info('dispose');
    notify('close', this.deps.onClosed);
    const child = this.peer?.process;
    this.peer = null;
    if (child) this.stopped = Promise.all([this.stopped, stopProcess(child)]).then((gone) => gone.every(Boolean));
    const { stopped, initPromise } = this;
    // Wait until a start in progress has been cancelled, so that it changes nothing afterwards.
    await initPromise?.catch(() => {});
    return stopped;
  }
}

/** An error in a listener must neither make a start fail nor leave a process running. */
function notify(what: string, listener: () => void): void {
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

/** Returns the folders of the application's own skills and of the user's, and creates the latter if necessary. */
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

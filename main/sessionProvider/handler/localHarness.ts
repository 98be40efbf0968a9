// Manages the one local agent. It keeps the configuration (executable and environment) that it was started with. When
// the agent is stopped or lost, its sessions are forgotten, and the next operation that needs an agent starts a new
// one.
import { clearAcpTransportCounters } from '@/main/core/diagnostics/memory/counters';
import { clearCliMemoryProviders, setCliMemoryProvider } from '@/main/core/diagnostics/memory/harnessMemory';
import { StartAbandonedError } from '@/main/core/errors';
import { createLogger } from '@/main/core/logging';
import { isAppQuitting } from '@/main/core/quitting';
import { settledWithin } from '@/main/core/withDeadline';
import { EXT_AGENT_ACTIVITY_NOTIFICATION } from '@/shared/acp/vendor';
import type { DesktopConfig } from '@/shared/types/config';
import { AcpSessionProvider } from '../client/acpSessionProvider';
import type { LocalSessionProvider, SessionCallbacks } from '../types';
import type { AcpHandlerOptions, ConfigReader, HandlerHost } from './handlerTypes';
import type { PermissionRequests } from './permissionRequests';
import type { SessionEndings } from './sessionEndings';
import { applyConfigOptionUpdate } from './sessionState';
import type { TerminalManager } from './terminalManager';

const log = createLogger('acpHandler.lifecycle');

/** Limits how long the teardown waits for the cancelled turns, and then for the process to exit. */
export const DISPOSE_TIMEOUT_MS = 15_000;

export interface LocalHarnessDeps extends AcpHandlerOptions {
  configManager: ConfigReader;
  host: HandlerHost;
  terminalManager: TerminalManager;
  permissions: PermissionRequests;
  endings: SessionEndings;
  /** Called when the agent has compacted a conversation, which it may also do between two turns. */
  onCompacted(): void;
}

const keyOf = ({ vexel }: DesktopConfig): string =>
  JSON.stringify({ exec: vexel.executablePath, env: vexel.env ?? {} });

export class LocalHarness {
  /** Null until an agent is first needed, and after each stop. */
  current: { configKey: string; provider: LocalSessionProvider } | null = null;
  /** Receives what the agent reports; null until `initialize` is called. */
  callbacks: SessionCallbacks | null = null;
  /** Incremented whenever the agent is stopped or lost, so that running operations can detect it. */
  generation = 0;
  /** True if the previous agent exited by itself, false if it was stopped. */
  wasLost = false;
  /** Stopped agents whose processes haven't exited yet. The shutdown waits for them too. */
  private readonly teardowns = new Set<Promise<void>>();
  /** The latest readable configuration for which an agent was found. */
  private usableConfig: DesktopConfig | undefined;

  constructor(private readonly deps: LocalHarnessDeps) {}

  initialize(callbacks: SessionCallbacks): void {
    if (this.callbacks && this.callbacks !== callbacks) this.disposeInBackground();
    this.callbacks = callbacks;
  }

  /** Returns null if there is no agent; never creates one. */
  getProvider(): LocalSessionProvider | null {
    return this.current?.provider ?? null;
  }

  /** Creates the provider if necessary. Its process starts only when it is first used. */
  getOrCreateProvider(): LocalSessionProvider {
    if (!this.callbacks) throw new Error('You must configure session callbacks by calling initialize first');
    // On exit, a late request from the page must not start a process that outlives the application.
    if (isAppQuitting()) throw new StartAbandonedError('The application is closing');
    if (this.current) return this.current.provider;
    const config = this.wantedConfig();
    // Fail immediately: while the application tries to start an agent, the window hides the screen that reports it
    // missing.
    if (!config) throw new Error('The Vexel CLI was not found');
    this.current = { configKey: keyOf(config), provider: this.createProvider(config, this.callbacks) };
    return this.current.provider;
  }

  /** True if the configuration now names another executable or environment than the agent was started with. */
  isOutdated(): boolean {
    const config = this.wantedConfig();
    return this.current !== null && config !== undefined && this.current.configKey !== keyOf(config);
  }

  /**
   * Returns undefined if no agent was found. While the configuration file is unreadable, `getConfig` returns defaults,
   * which the user hasn't chosen, so the latest usable configuration stays in effect.
   */
  private wantedConfig(): DesktopConfig | undefined {
    const { configManager } = this.deps;
    const config = configManager.getConfig();
    if (configManager.isUnreadable && this.usableConfig) return this.usableConfig;
    if (configManager.isHarnessMissing) return undefined;
    this.usableConfig = config;
    return config;
  }

  private createProvider(config: DesktopConfig, sessionCallbacks: SessionCallbacks): LocalSessionProvider {
    const { registry, host, onReadiness } = this.deps;
    // An agent that is being stopped must not report in place of the one that has replaced it.
    const isReplaced = () => this.current !== null && this.current.provider !== provider;
    const callbacks: SessionCallbacks = {
      ...sessionCallbacks,
      onConfigOptionUpdate: (acpSessionId, configOptions, modelThinkingSupported) => {
        const state = registry.getTracked(acpSessionId);
        if (state) applyConfigOptionUpdate(state, configOptions);
        sessionCallbacks.onConfigOptionUpdate(acpSessionId, configOptions, modelThinkingSupported);
      },
      onExtNotification: (acpSessionId, method, params) => {
        sessionCallbacks.onExtNotification(acpSessionId, method, params);
        if (method === EXT_AGENT_ACTIVITY_NOTIFICATION && params.kind === 'compaction_end') this.deps.onCompacted();
      },
      onReadiness: (ready) => {
        if (!isReplaced()) onReadiness?.(ready);
      },
      onConnectionLost: (acpSessionIds) => {
        if (!isReplaced()) this.connectionLost(acpSessionIds);
      },
    };
    const options = { userSkillsDir: host.paths.tavrinSkillsDir() };
    // One process serves every project, so it runs in the application's working directory.
    const provider: LocalSessionProvider =
      this.deps.createProvider?.(config, callbacks) ??
      new AcpSessionProvider(config, process.cwd(), callbacks, host.runtime.isPackaged, options);
    setCliMemoryProvider(keyOf(config), () => provider.getProcessInfo());
    return provider;
  }

  /** A new agent doesn't know the sessions, so forget them here; they are loaded again when they are needed. */
  private connectionLost(acpSessionIds: string[]): void {
    const { registry, endings, terminalManager } = this.deps;
    this.generation += 1;
    this.wasLost = true;
    endings.releaseAdoptedRuns(acpSessionIds);
    for (const acpSessionId of registry.trackedIds()) endings.cancelPermissionRequests(acpSessionId);
    // Wait for the provider to report the loss first: its reports use the ids that are forgotten here.
    queueMicrotask(() => {
      for (const acpSessionId of registry.trackedIds()) endings.forget(acpSessionId);
      registry.clearDiscovery();
      // End the commands that the lost agent was running here, because nothing else would.
      terminalManager.cleanup();
    });
  }

  /** Resolves when all stopped processes have exited, including earlier ones, or when the time is up. */
  async dispose(): Promise<void> {
    const teardown = this.tearDown();
    this.teardowns.add(teardown);
    const forget = () => this.teardowns.delete(teardown);
    void teardown.then(forget, forget);
    await Promise.all(this.teardowns);
  }

  private disposeInBackground(): void {
    this.dispose().catch((error: unknown) => log.error('dispose failed', error));
  }

  private async tearDown(): Promise<void> {
    const { registry, endings, permissions, terminalManager } = this.deps;
    this.generation += 1;
    this.wasLost = false;
    endings.releaseAdoptedRuns(registry.trackedIds());
    const provider = this.getProvider();
    if (!provider) return;

    const acpSessionIds = registry.trackedIds();
    log.info(
      `[mcp-diag] disposeHandler: cancelling ${acpSessionIds.length} session(s) across 1 provider(s), ` +
        `pendingPermissionResolvers=${permissions.localCount}, inFlightSessionPromises=${registry.inFlightCount()}`,
    );
    // Do all of this before the first `await`, so that new work finds no old state. Cancel the requests first, while
    // their sessions can still be notified.
    for (const acpSessionId of acpSessionIds) {
      endings.cancelPermissionRequests(acpSessionId);
      provider.releaseSessionRequests(acpSessionId);
    }
    provider.disconnectSubagents();
    registry.clearAll();
    this.current = null;
    clearCliMemoryProviders();
    clearAcpTransportCounters();
    permissions.cancelLocal();

    const cancels = acpSessionIds.map((id) => settledWithin(DISPOSE_TIMEOUT_MS, provider.cancel(id)));
    // End the agent's commands with it, before a new agent can start any.
    terminalManager.cleanup();
    await Promise.all(cancels);
    await settledWithin(DISPOSE_TIMEOUT_MS, provider.dispose());
  }
}

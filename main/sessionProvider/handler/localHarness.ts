// The one harness of this machine. It keeps the configuration (executable and environment) that it began with. When
// it is stopped or lost, the sessions that it had open are forgotten, and the next need starts a new one.
import { clearAcpTransportCounters } from '@/main/core/diagnostics/memory/counters';
import { clearCliMemoryProviders, setCliMemoryProvider } from '@/main/core/diagnostics/memory/harnessMemory';
import { StartAbandonedError } from '@/main/core/errors';
import { createLogger } from '@/main/core/logging';
import { isAppQuitting } from '@/main/core/quitting';
import { settledWithin } from '@/main/core/withDeadline';
import type { DesktopConfig } from '@/shared/types/config';
import { AcpSessionProvider } from '../client/acpSessionProvider';
import type { LocalSessionProvider, SessionCallbacks } from '../types';
import type { AcpHandlerOptions, ConfigReader, HandlerHost } from './handlerTypes';
import type { PermissionRequests } from './permissionRequests';
import type { SessionEndings } from './sessionEndings';
import { applyConfigOptionUpdate } from './sessionState';
import type { TerminalManager } from './terminalManager';

const log = createLogger('acpHandler.lifecycle');

/** Bound of each cancel and of the stopped process while everything is torn down. */
export const DISPOSE_TIMEOUT_MS = 15_000;

export interface LocalHarnessDeps extends AcpHandlerOptions {
  configManager: ConfigReader;
  host: HandlerHost;
  terminalManager: TerminalManager;
  permissions: PermissionRequests;
  endings: SessionEndings;
}

const keyOf = ({ vexel }: DesktopConfig): string =>
  JSON.stringify({ exec: vexel.executablePath, env: vexel.env ?? {} });

export class LocalHarness {
  /** Null before the first need, and after each stop. */
  current: { configKey: string; provider: LocalSessionProvider } | null = null;
  /** Who hears what the harness reports; null until `initialize`. */
  callbacks: SessionCallbacks | null = null;
  /** Grows whenever the harness is stopped or lost, so that what began before can tell. */
  generation = 0;
  /** How the last generation ended: the harness went away by itself, and was not stopped. */
  wasLost = false;
  /** Stopped harnesses that are not gone yet; the shutdown waits for them too. */
  private readonly teardowns = new Set<Promise<void>>();
  /** The latest configuration that named a harness. */
  private usableConfig: DesktopConfig | undefined;

  constructor(private readonly deps: LocalHarnessDeps) {}

  initialize(callbacks: SessionCallbacks): void {
    if (this.callbacks && this.callbacks !== callbacks) this.disposeInBackground();
    this.callbacks = callbacks;
  }

  /** Never creates one. */
  getProvider(): LocalSessionProvider | null {
    return this.current?.provider ?? null;
  }

  /** Creating one starts no process; its first use does. */
  getOrCreateProvider(): LocalSessionProvider {
    if (!this.callbacks) throw new Error('You must configure session callbacks by calling initialize first');
    // What the page still asks for must not start a process that outlives the application.
    if (isAppQuitting()) throw new StartAbandonedError('The application is closing');
    if (this.current) return this.current.provider;
    const config = this.wantedConfig();
    // Attempts to start nothing would take the screen that says so off the window for as long as they last.
    if (!config) throw new Error('The Vexel CLI was not found');
    this.current = { configKey: keyOf(config), provider: this.createProvider(config, this.callbacks) };
    return this.current.provider;
  }

  /** The configuration names another executable or environment than the harness has. */
  isOutdated(): boolean {
    const config = this.wantedConfig();
    return this.current !== null && config !== undefined && this.current.configKey !== keyOf(config);
  }

  /** Nothing when no harness was found. The defaults that stand in for an unreadable file are no wish of the user's. */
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
    // One that is being stopped must not speak for the one that has replaced it.
    const isReplaced = () => this.current !== null && this.current.provider !== provider;
    const callbacks: SessionCallbacks = {
      ...sessionCallbacks,
      onConfigOptionUpdate: (acpSessionId, configOptions, modelThinkingSupported) => {
        const state = registry.getTracked(acpSessionId);
        if (state) applyConfigOptionUpdate(state, configOptions);
        sessionCallbacks.onConfigOptionUpdate(acpSessionId, configOptions, modelThinkingSupported);
      },
      onReadiness: (ready) => {
        if (!isReplaced()) onReadiness?.(ready);
      },
      onConnectionLost: (acpSessionIds) => {
        if (!isReplaced()) this.connectionLost(acpSessionIds);
      },
    };
    const options = { userSkillsDir: host.paths.tavrinSkillsDir() };
    // One process serves every project, so it runs in the application's own folder.
    const provider: LocalSessionProvider =
      this.deps.createProvider?.(config, callbacks) ??
      new AcpSessionProvider(config, process.cwd(), callbacks, host.runtime.isPackaged, options);
    setCliMemoryProvider(keyOf(config), () => provider.getProcessInfo());
    return provider;
  }

  /** The next harness knows none of the sessions, so they are forgotten and loaded again when they are needed. */
  private connectionLost(acpSessionIds: string[]): void {
    const { registry, endings, terminalManager } = this.deps;
    this.generation += 1;
    this.wasLost = true;
    endings.releaseAdoptedRuns(acpSessionIds);
    for (const acpSessionId of registry.trackedIds()) endings.cancelPermissionRequests(acpSessionId);
    // The provider goes on reporting the loss; its reports name the sessions by the ids that are forgotten here.
    queueMicrotask(() => {
      for (const acpSessionId of registry.trackedIds()) endings.forget(acpSessionId);
      registry.clearDiscovery();
      // Nobody is left to end the commands that it had run here.
      terminalManager.cleanup();
    });
  }

  /** Completes when the processes are gone, those stopped earlier too, or their time is up. */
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
    // All of this happens before the first wait, so that new work finds nothing of the old. What waits for the user
    // leaves the screen while its session can still be told.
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
    // Its commands end with it, and before the next harness can have begun any.
    terminalManager.cleanup();
    await Promise.all(cancels);
    await settledWithin(DISPOSE_TIMEOUT_MS, provider.dispose());
  }
}

// Restarts the agent only while nothing is in flight. Otherwise the restart is deferred until the agent is idle.
import { createHash } from 'node:crypto';
import { errorMessage } from '@/main/core/errors';
import { createLogger } from '@/main/core/logging';
import type { RestartBlocker } from '@/shared/mcp/config';

const log = createLogger('acpHandler.lifecycle');

export const MAX_RESTART_FAILURES = 3;

/** Calls to the agent that a provider doesn't count itself. The log uses these names. */
export type BusyWork =
  | 'starting'
  | 'startingSends'
  | 'inFlightOptions'
  | 'inFlightProbes'
  | 'inFlightImports'
  | 'inFlightRenames'
  | 'inFlightCompacts'
  | 'inFlightAuthOps'
  | 'adoptedRuns';

/** Everything that can delay a restart. */
interface BusyContext {
  pendingPermissions: number;
  inFlightSessions: number;
  /** The gate's own counts. */
  work: ReadonlyMap<BusyWork, number>;
  /** A browser sign-in whose result nobody is waiting for yet. Absent if sign-ins don't matter here. */
  unawaitedSsoRequest?: boolean;
  /** A browser sign-in that is waiting for the user to choose an organization. */
  parkedSsoOrgSelection?: boolean;
  harness: { configKey: string; provider: { hasActiveWork(): boolean } } | null;
}

/** Lists every source of work; empty when idle. The configuration key contains API keys, so only its hash is listed. */
function busyBreakdown(context: BusyContext): string[] {
  const { work, harness } = context;
  const counted = (name: BusyWork): [string, number] => [name, work.get(name) ?? 0];
  const counts: [string, number][] = [
    ['pendingPermissions', context.pendingPermissions],
    ['inFlightSessions', context.inFlightSessions],
    counted('starting'),
    counted('startingSends'),
    counted('inFlightOptions'),
    counted('inFlightProbes'),
    counted('inFlightImports'),
    counted('inFlightRenames'),
    counted('inFlightCompacts'),
    counted('inFlightAuthOps'),
    ['unawaitedSsoRequest', context.unawaitedSsoRequest ? 1 : 0],
    ['parkedSsoOrgSelection', context.parkedSsoOrgSelection ? 1 : 0],
    counted('adoptedRuns'),
  ];
  return [
    ...counts.filter(([, count]) => count > 0).map(([name, count]) => `${name}=${count}`),
    ...(harness?.provider.hasActiveWork() ? [`providerActiveWork=${shortHash(harness.configKey)}`] : []),
  ];
}

const shortHash = (text: string): string => createHash('sha256').update(text).digest('hex').slice(0, 8);

export type RestartOutcome = 'reloaded' | 'busy';

/** Work that a restart may interrupt. */
export interface RestartOptions {
  force?: boolean;
  /** Interrupts connection tests of MCP servers and the sign-ins that they started. Either may never end. */
  endProbes?: boolean;
}

export interface RestartGateDeps {
  /** All sources of work except the gate's own counts. */
  busyContext(): Omit<BusyContext, 'work'>;
  /** Stops the agent. */
  dispose(): Promise<void>;
  /** Called after the agent has stopped, before the restart is reported as completed. */
  onStopped(): void;
  /** For the log. */
  trackedCount(): number;
  onRestarted?(): void;
  onRestartFailed?(message: string): void;
  /** Called when a restart is deferred, and again whenever some work has ended while other work is still running. */
  onRestartDeferred?(waitsFor: RestartBlocker): void;
}

export class RestartGate {
  private readonly work = new Map<BusyWork, number>();
  /** Settles when the latest restart has finished; never rejects. */
  private restartChain: Promise<unknown> = Promise.resolve();
  private pendingRestart = false;
  private restartGeneration = 0;
  private restartFailures = 0;

  constructor(private readonly deps: RestartGateDeps) {}

  private busyContext(): BusyContext {
    return { ...this.deps.busyContext(), work: this.work };
  }

  /** Lists the work that delays a restart. */
  busyBreakdown(): string[] {
    return busyBreakdown(this.busyContext());
  }

  isBusy(): boolean {
    return this.busyBreakdown().length > 0;
  }

  begin(kind: BusyWork): void {
    this.work.set(kind, (this.work.get(kind) ?? 0) + 1);
  }

  end(kind: BusyWork): void {
    this.work.set(kind, Math.max(0, (this.work.get(kind) ?? 0) - 1));
  }

  count(kind: BusyWork): number {
    return this.work.get(kind) ?? 0;
  }

  /** Runs one call to the agent. Restarts are delayed until it has finished. */
  async track<T>(kind: BusyWork, step: () => Promise<T>): Promise<T> {
    this.begin(kind);
    try {
      return await step();
    } finally {
      this.end(kind);
      await this.maybeFirePendingRestart();
    }
  }

  /**
   * Like `track`, for work that isn't a single call: it ends when the returned function is first called. That function
   * resolves after a restart that had to wait for this work.
   */
  hold(kind: BusyWork): () => Promise<void> {
    let isHeld = true;
    this.begin(kind);
    return async () => {
      if (!isHeld) return;
      isHeld = false;
      this.end(kind);
      await this.maybeFirePendingRestart();
    };
  }

  /** Runs one restart at a time. It only stops the agent: the next operation that needs one starts it. */
  restart(options: RestartOptions = {}): Promise<RestartOutcome> {
    const restart = this.restartChain.then(() => this.doRestart(options));
    this.restartChain = restart.catch(() => 'failed');
    return restart;
  }

  getRestartGeneration(): number {
    return this.restartGeneration;
  }

  /** Requests a restart as soon as nothing is in flight, for example after `restart` has returned "busy". */
  setPendingRestart(): void {
    this.pendingRestart = true;
    if (this.isBusy()) this.reportDeferred();
  }

  private reportDeferred(): void {
    this.deps.onRestartDeferred?.(this.isBusyBesidesProbes() ? 'task' : 'server');
  }

  private isBusyBesidesProbes(): boolean {
    const context = this.busyContext();
    return busyBreakdown({ ...context, work: new Map([...context.work, ['inFlightProbes', 0]]) }).length > 0;
  }

  resetRestartFailures(): void {
    this.restartFailures = 0;
  }

  /** Call this whenever some work has ended. Never rejects. */
  async maybeFirePendingRestart(): Promise<void> {
    if (!this.pendingRestart) return;
    if (this.isBusy()) return this.reportDeferred();
    this.pendingRestart = false;
    try {
      if ((await this.restart()) === 'busy') {
        this.pendingRestart = true;
        return;
      }
    } catch (error) {
      this.restartFailed(error);
      return;
    }
    this.restartFailures = 0;
    try {
      this.deps.onRestarted?.();
    } catch (error) {
      log.error('[acpHandler] restart success callback failed', error);
    }
  }

  private restartFailed(error: unknown): void {
    const failed = '[acpHandler] deferred auto-restart failed';
    this.restartFailures += 1;
    if (this.restartFailures >= MAX_RESTART_FAILURES) {
      this.pendingRestart = false;
      log.error(`${failed} ${this.restartFailures} times — surfacing error and stopping retry loop`, error);
      this.deps.onRestartFailed?.(errorMessage(error));
      return;
    }
    this.pendingRestart = true;
    const attempt = `${this.restartFailures}/${MAX_RESTART_FAILURES}`;
    log.error(`${failed} (attempt ${attempt}) — will retry at the next idle transition`, error);
  }

  private async doRestart({ force = false, endProbes = false }: RestartOptions): Promise<RestartOutcome> {
    const sources = this.busyBreakdown();
    const busy = sources.length > 0;
    const counts = `providers=${this.busyContext().harness ? 1 : 0}, sessions=${this.deps.trackedCount()}`;
    log.info(`[mcp-diag] doRestartHandler called — isBusy=${busy}, ${counts}`);
    const mayRestart = force || (endProbes && !this.isBusyBesidesProbes());
    if (busy && !mayRestart) {
      log.info(`[mcp-diag] restart deferred — handler is busy (sources: ${sources.join(', ')})`);
      return 'busy';
    }
    if (busy) log.warn(`[mcp-diag] FORCE restart despite busy state (sources: ${sources.join(', ')})`);
    log.info('[mcp-diag] restart requested after MCP config change');
    if (mayRestart) this.pendingRestart = false;
    const startedAt = performance.now();
    await this.deps.dispose();
    this.deps.onStopped();
    const elapsed = Math.round(performance.now() - startedAt);
    log.info(`[mcp-diag] restart completed in ${elapsed}ms — providers disposed, sessions cleared`);
    this.restartGeneration += 1;
    return 'reloaded';
  }
}

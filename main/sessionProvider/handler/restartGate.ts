// Restarts the harness only when nothing is in flight. A restart that has to wait happens at the next idle moment.
import { createHash } from 'node:crypto';
import { errorMessage } from '@/main/core/errors';
import { createLogger } from '@/main/core/logging';
import type { RestartHindrance } from '@/shared/mcp/config';

const log = createLogger('acpHandler.lifecycle');

export const MAX_RESTART_FAILURES = 3;

/** Calls to the harness that a provider does not count by itself, under their names in the log. */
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

/** Everything that keeps a restart away. */
export interface BusyContext {
  pendingPermissions: number;
  inFlightSessions: number;
  /** Counted by the gate itself. */
  work: ReadonlyMap<BusyWork, number>;
  /** A browser sign-in that nobody waits for yet; absent where there is none. */
  unawaitedSsoRequest?: boolean;
  /** A browser sign-in that waits for the choice of an organization. */
  parkedSsoOrgSelection?: boolean;
  harness: { configKey: string; provider: { hasActiveWork(): boolean } } | null;
}

/** Names every busy source; none when idle. The configuration's key holds the user's API keys, so its hash stands for it. */
export function busyBreakdown(context: BusyContext): string[] {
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

/** What a restart need not wait for. */
export interface RestartOptions {
  force?: boolean;
  /** Connections to MCP servers that are being tried, and sign-ins to them, which may never end. */
  endProbes?: boolean;
}

export interface RestartGateDeps {
  /** The busy sources besides the gate's own counts. */
  busyContext(): Omit<BusyContext, 'work'>;
  /** Stops every harness. */
  dispose(): Promise<void>;
  /** After the harnesses have gone and before the restart counts as done. */
  onStopped(): void;
  /** For the log. */
  trackedCount(): number;
  onRestarted?(): void;
  onRestartFailed?(message: string): void;
  /** A restart waits. It is told again whenever some work has ended and other work has not. */
  onRestartDeferred?(waitsFor: RestartHindrance): void;
}

export class RestartGate {
  private readonly work = new Map<BusyWork, number>();
  /** Settles with the latest restart; never rejects. */
  private restartChain: Promise<unknown> = Promise.resolve();
  private pendingRestart = false;
  private restartGeneration = 0;
  private restartFailures = 0;

  constructor(private readonly deps: RestartGateDeps) {}

  busyContext(): BusyContext {
    return { ...this.deps.busyContext(), work: this.work };
  }

  isBusy(): boolean {
    return busyBreakdown(this.busyContext()).length > 0;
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

  /** Runs one call to the harness with restarts held back, then lets a waiting restart happen. */
  async track<T>(kind: BusyWork, step: () => Promise<T>): Promise<T> {
    this.begin(kind);
    try {
      return await step();
    } finally {
      this.end(kind);
      await this.maybeFirePendingRestart();
    }
  }

  /** The same for work that is no single call: it lasts until the first call of the returned function. */
  hold(kind: BusyWork): () => void {
    let isHeld = true;
    this.begin(kind);
    return () => {
      if (!isHeld) return;
      isHeld = false;
      this.end(kind);
      void this.maybeFirePendingRestart();
    };
  }

  /** One restart at a time. Starts no harness: the next operation that needs one does. */
  restart(options: RestartOptions = {}): Promise<RestartOutcome> {
    const restart = this.restartChain.then(() => this.doRestart(options));
    this.restartChain = restart.catch(() => 'failed');
    return restart;
  }

  getRestartGeneration(): number {
    return this.restartGeneration;
  }

  setPendingRestart(): void {
    this.pendingRestart = true;
    if (this.isBusy()) this.tellDeferred();
  }

  private tellDeferred(): void {
    this.deps.onRestartDeferred?.(this.isBusyBesidesProbes() ? 'task' : 'server');
  }

  private isBusyBesidesProbes(): boolean {
    const context = this.busyContext();
    return busyBreakdown({ ...context, work: new Map([...context.work, ['inFlightProbes', 0]]) }).length > 0;
  }

  resetRestartFailures(): void {
    this.restartFailures = 0;
  }

  /** To be called whenever some work has ended. Never fails. */
  async maybeFirePendingRestart(): Promise<void> {
    if (!this.pendingRestart) return;
    if (this.isBusy()) return this.tellDeferred();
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
    const context = this.busyContext();
    const sources = busyBreakdown(context);
    const busy = sources.length > 0;
    const counts = `providers=${context.harness ? 1 : 0}, sessions=${this.deps.trackedCount()}`;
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

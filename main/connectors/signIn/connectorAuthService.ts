// Signs the user in to connectors. Each sign-in ends with one event. A later sign-in or sign-out of the same connector
// makes the result of an earlier one irrelevant.
import type { Emit } from '@/bridge/events';
import { errorMessage } from '@/main/core/errors';
import { createLogger } from '@/main/core/logging';
import { withDeadline } from '@/main/core/withDeadline';
import type { ProbeMcpServerResult } from '@/shared/acp/results';
import type { HarnessMcpConfigView } from '@/shared/mcp/config';
import type { ConnectorAuthState } from '@/shared/mcp/connectors';
import { classifyProbeResult } from '@/shared/mcp/probe';
import { connectorServerId } from '@/shared/mcp/servers';
import type { AuthCommand } from '../catalog/authCommands';
import { getConnectorCatalog } from '../catalog/catalog';
import { ensureConnectorRuntime, runtimeRefFor } from '../runtimes/connectorRuntimes';
import { runAuthCommand } from './runAuthCommand';

const log = createLogger('connectors');

const PROBE_TIMEOUT_MS = 5 * 60_000;
const CHECK_TIMEOUT_MS = 30_000;

/** Result of checking for a stored sign-in. `problem` is only set if none was found. */
interface CheckResult {
  problem?: string;
  /** The check gave no clear answer and is repeated at the next opportunity. */
  isInconclusive?: boolean;
}

interface Flow {
  /** Aborted when the sign-in is cancelled. `work` may continue for a while after that. */
  handle: AbortController;
  work: Promise<void>;
}

export class ConnectorAuthService {
  /** The latest sign-in of each connector, until its work has finished. */
  private readonly flows = new Map<string, Flow>();
  private readonly checks = new Set<AbortController>();
  /**
   * Contains the connectors whose state is known or being checked. The symbol changes with each new state, so that the
   * result of a check that started earlier is ignored.
   */
  private readonly epochs = new Map<string, symbol>();
  private readonly lastStates = new Map<string, ConnectorAuthState>();
  private isDisposed = false;

  constructor(
    private readonly emit: Emit,
    private readonly run = runAuthCommand,
  ) {}

  /** Signs in with the connector's own command. */
  dispatch({ id, authCommand }: { id: string; authCommand: () => AuthCommand }): void {
    this.start(id, async (signal) => {
      const runtime = runtimeRefFor(id);
      try {
        if (runtime) await ensureConnectorRuntime(runtime);
      } catch (error) {
        return { status: 'failed', error: errorMessage(error) };
      }
      const { outcome, stderrTail } = await this.run(authCommand(), { signal });
      return { status: outcome, ...(stderrTail && { error: stderrTail }) };
    });
  }

  /** Signs in through the agent. Its probe can't be stopped, and may store the sign-in after it was cancelled. */
  dispatchProbe(
    id: string,
    runProbe: () => Promise<ProbeMcpServerResult>,
    { timeoutMs = PROBE_TIMEOUT_MS }: { timeoutMs?: number } = {},
  ): void {
    this.start(id, () => {
      const probe = runProbe().then(stateAfterProbe, (): ConnectorAuthState => ({ status: 'failed' }));
      return withDeadline(timeoutMs, probe, 'timeout').catch(() => ({ status: 'timeout' }));
    });
  }

  private start(id: string, signIn: (signal: AbortSignal) => Promise<ConnectorAuthState>): void {
    if (this.isDisposed) return;
    this.cancel(id);
    if (this.lastStates.get(id)?.status !== 'authenticating') this.emitState(id, { status: 'authenticating' });
    const handle = new AbortController();
    const work = signIn(handle.signal)
      .catch((): ConnectorAuthState => ({ status: 'failed' }))
      .then((state) => {
        if (this.flows.get(id)?.handle === handle) this.flows.delete(id);
        if (!handle.signal.aborted) this.emitState(id, state);
      });
    this.flows.set(id, { handle, work });
  }

  /** Resolves when the connector's sign-in has finished. Only then can everything that it stores be removed. */
  settlement(id: string): Promise<void> {
    return this.flows.get(id)?.work ?? Promise.resolve();
  }

  cancel(id: string): void {
    const handle = this.flows.get(id)?.handle;
    if (!handle || handle.signal.aborted) return;
    handle.abort();
    this.emitState(id, { status: 'cancelled' });
  }

  /** Called on sign-out, because the known sign-in state is no longer valid. */
  invalidateVerify(id: string): void {
    this.beginEpoch(id);
    this.lastStates.delete(id);
  }

  /** Checks which connectors with their own commands are signed in, once for each connector after startup. */
  verifyConnected({ servers }: HarnessMcpConfigView): void {
    const connected = new Set(servers.map(({ id }) => id));
    for (const entry of getConnectorCatalog()) {
      const { id, authMode, checkCommand } = entry;
      if (authMode !== 'server-managed' || !checkCommand || !connected.has(connectorServerId(entry))) continue;
      void this.verify(id, async () => {
        let command: AuthCommand;
        try {
          command = checkCommand();
        } catch {
          return { problem: 'check factory threw' };
        }
        return this.runCheck(command).catch(() => ({ problem: 'check crashed', isInconclusive: true }));
      });
    }
  }

  private async runCheck(command: AuthCommand): Promise<CheckResult> {
    const handle = new AbortController();
    this.checks.add(handle);
    try {
      const { outcome } = await this.run(command, { signal: handle.signal, timeoutMs: CHECK_TIMEOUT_MS });
      if (outcome === 'authenticated') return {};
      return outcome === 'timeout'
        ? { problem: 'check timed out', isInconclusive: true }
        : { problem: `check failed (${outcome})` };
    } finally {
      this.checks.delete(handle);
    }
  }

  /** Like `verifyConnected`, but for connectors that the agent signs in. */
  verifyConnectedProbes(
    connectedServerIds: ReadonlySet<string>,
    runProbe: (serverId: string) => Promise<ProbeMcpServerResult>,
  ): void {
    for (const entry of getConnectorCatalog()) {
      const serverId = connectorServerId(entry);
      if (entry.authMode !== 'harness-managed' || !connectedServerIds.has(serverId)) continue;
      void this.verify(entry.id, () =>
        runProbe(serverId).then(
          (result) => (classifyProbeResult(result) === 'ok' ? {} : { problem: 'probe check reports auth required' }),
          () => ({ problem: 'probe check crashed', isInconclusive: true }),
        ),
      );
    }
  }

  private async verify(id: string, check: () => Promise<CheckResult>): Promise<void> {
    if (this.isDisposed || this.epochs.has(id)) return;
    const epoch = this.beginEpoch(id);
    const { problem, isInconclusive } = await check();
    if (this.isDisposed || this.epochs.get(id) !== epoch) return;
    if (problem) log.info(`${id} ${problem}`);
    else this.emitState(id, { status: 'authenticated' });
    if (isInconclusive) this.epochs.delete(id);
  }

  /** Sends the last known states to a page that has just loaded. */
  announceToPage(): void {
    for (const [connectorId, state] of this.lastStates) {
      this.emit({ type: 'connectorAuthStateChanged', connectorId, ...state });
    }
  }

  dispose(): void {
    this.isDisposed = true;
    const flows = [...this.flows.values()].map(({ handle }) => handle).filter(({ signal }) => !signal.aborted);
    const checks = [...this.checks];
    for (const handle of [...flows, ...checks]) handle.abort();
    if (flows.length + checks.length === 0) return;
    log.info(`dispose: aborted ${flows.length} in-flight sign-in flow(s), ${checks.length} check(s)`);
  }

  /** Sets a connector's state. A sign-in does this itself; callers only use it for states before the sign-in starts. */
  emitState(id: string, state: ConnectorAuthState): void {
    // The error is the output of another program, which may contain keys, so it is only for the page.
    log.info(`${id} -> ${state.status}`);
    this.beginEpoch(id);
    this.lastStates.set(id, state);
    this.emit({ type: 'connectorAuthStateChanged', connectorId: id, ...state });
  }

  private beginEpoch(id: string): symbol {
    const epoch = Symbol();
    this.epochs.set(id, epoch);
    return epoch;
  }
}

function stateAfterProbe(result: ProbeMcpServerResult): ConnectorAuthState {
  if (classifyProbeResult(result) === 'ok') return { status: 'authenticated' };
  const error = result.keychainDenied
    ? 'Keychain access was declined. Retry to re-authenticate.'
    : (result.error ?? 'The server still reports authentication as required.');
  return { status: 'failed', error };
}

// Waits until a workspace has finished booting.
import { createLogger } from '@/main/core/logging';
import { RemoteSessionNotReadyError } from '@/main/core/remoteSessionErrors';
import { logLifecycle, remoteCorrelation } from '../correlation';
import type { WorkspaceLegs } from '../sessions/workspaceLegs';
import { pause } from './pause';
import { isInitialDialTerminal } from './reconnectSupervisor';
import { isWorkerApiError } from './workerApi';
import type { RemoteWorkspaceWorkerClient } from './workerClient';

const log = createLogger('remoteWorkspaces.readiness');

const READINESS_TIMEOUT_MS = 10 * 60_000;
const READINESS_POLL_INTERVAL_MS = 2000;
const PROBES_PER_ADDRESS = 15;

export interface ReadinessArgs {
  workspaceId: string;
  /** Called again and again, because a restarted workspace gets a new address. */
  locate(): Promise<WorkspaceLegs>;
  /** The application's session id, for the log. */
  sessionId: string;
  /** Ends the wait, which then rejects with the abort reason. */
  signal?: AbortSignal;
}

export class WorkspaceReadinessPoller {
  constructor(private readonly client: Pick<RemoteWorkspaceWorkerClient, 'probeWorkspaceReady'>) {}

  /** Returns the address at which the workspace is ready. */
  async waitForReady({ workspaceId, locate, sessionId, signal }: ReadinessArgs): Promise<WorkspaceLegs> {
    let legs = await locate();
    const started = Date.now();
    const remainingMs = () => started + READINESS_TIMEOUT_MS - Date.now();
    const report = (properties?: Record<string, unknown>) =>
      logLifecycle(log, remoteCorrelation(sessionId, workspaceId), 'workspace-readiness', properties);
    let probes = 0;
    let lastStatus: number | undefined;
    let lastCause: unknown;
    report();
    while (remainingMs() > 0) {
      signal?.throwIfAborted();
      probes++;
      const outcome = await this.probe(legs);
      if (outcome.ready) {
        report({ ok: true, probes, waitedMs: Date.now() - started });
        return legs;
      }
      lastStatus = outcome.status ?? lastStatus;
      lastCause = outcome.cause ?? lastCause;
      if (remainingMs() <= 0) break;
      report({ probes, ...(outcome.cause ? { error: outcome.cause.name } : { status: outcome.status }) });
      await pause(Math.min(READINESS_POLL_INTERVAL_MS, remainingMs()), signal);
      if (probes % PROBES_PER_ADDRESS === 0) {
        legs = await locate().catch((error: unknown) => {
          if (isInitialDialTerminal(error)) throw error;
          return legs;
        });
      }
    }
    report({ ok: false, probes, waitedMs: Date.now() - started });
    const answered = lastStatus === undefined ? '' : ` (last probe answered ${lastStatus})`;
    const message = `The pod on remote workspace '${workspaceId}' did not become ready in ${READINESS_TIMEOUT_MS / 60_000} minutes${answered} — the workspace may still be starting; check it, then retry.`;
    throw new RemoteSessionNotReadyError(message, lastCause);
  }

  private async probe({ workspace, token }: WorkspaceLegs) {
    try {
      const status = await this.client.probeWorkspaceReady(workspace.uri, token);
      return { ready: status >= 200 && status < 300, status };
    } catch (error) {
      // Other errors don't mean that the workspace is booting. An invalid address, for example, will never work.
      if (!isWorkerApiError(error) || error.kind !== 'unreachable') throw error;
      return { ready: false, cause: error };
    }
  }
}

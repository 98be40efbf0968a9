// Creates and reads sessions of the worker. Converts failures into errors for the user, and retries once, because a
// workspace that has just been resumed may not respond yet.
import { loggedMessage } from '@/main/core/errors';
import { createLogger } from '@/main/core/logging';
import {
  RemoteSessionError,
  RemoteSessionLostError,
  type RemoteSessionTypedError,
  RemoteSessionUnreachableError,
  retryCopy,
} from '@/main/core/remoteSessionErrors';
import { appSessionIdOfName, logLifecycle, type RemoteCorrelation, remoteCorrelation } from '../correlation';
import { pause } from './pause';
import { isWorkerApiError } from './workerApi';
import type { RemoteWorkspaceWorkerClient, WorkerSessionArgs } from './workerClient';

const log = createLogger('remoteWorkspaces.worker');

const WARMUP_RETRY_DELAY_MS = 2000;

interface Retried<T> {
  value: T;
  /** Whether the first call was successful after all. */
  landed?: boolean;
}

export class RemoteWorkspaceWorkerService {
  constructor(private readonly client: Pick<RemoteWorkspaceWorkerClient, 'createSession' | 'readSession'>) {}

  async createSession(args: WorkerSessionArgs): Promise<{ name: string }> {
    const correlation = correlationOf(args);
    try {
      return await withWarmupRetry(
        () => this.client.createSession(args),
        correlation,
        () => this.createIfMissing(args),
      );
    } catch (error) {
      throw userFailure(error, correlation, 'create');
    }
  }

  /** Returns null if there is no such session. */
  async readSession(args: WorkerSessionArgs): Promise<{ alive: boolean } | null> {
    const correlation = correlationOf(args);
    const read = () => this.client.readSession(args);
    try {
      return await withWarmupRetry(read, correlation, async () => ({ value: await read() }));
    } catch (error) {
      throw userFailure(error, correlation, 'read');
    }
  }

  /** Checks first whether the request without a response created the session after all. */
  private async createIfMissing(args: WorkerSessionArgs): Promise<Retried<{ name: string }>> {
    const session = await this.client.readSession(args);
    if (!session) return { value: await this.client.createSession(args), landed: false };
    if (session.alive) return { value: { name: args.name }, landed: true };
    throw new RemoteSessionLostError(
      `The session on remote workspace '${args.workspaceId}' is no longer running. Start a new session for a new remote environment.`,
    );
  }
}

const correlationOf = ({ name, workspaceId }: WorkerSessionArgs): RemoteCorrelation =>
  remoteCorrelation(appSessionIdOfName(name), workspaceId);

const isUnreachable = (error: unknown): boolean => isWorkerApiError(error) && error.kind === 'unreachable';

async function withWarmupRetry<T>(
  first: () => Promise<T>,
  correlation: RemoteCorrelation,
  retry: () => Promise<Retried<T>>,
): Promise<T> {
  try {
    return await first();
  } catch (error) {
    if (!isUnreachable(error)) throw error;
  }
  logLifecycle(log, correlation, 'warmup-retry');
  await pause(WARMUP_RETRY_DELAY_MS);
  try {
    const { value, ...landed } = await retry();
    logLifecycle(log, correlation, 'warmup-retry', { ok: true, ...landed });
    return value;
  } catch (error) {
    logLifecycle(log, correlation, 'warmup-retry', { ok: false });
    throw error;
  }
}

const STEPS = { create: 'create a session', read: 'read the session' };

/** Creates an error that tells the user what to do next. The worker's own message is only logged. */
function userFailure(
  error: unknown,
  correlation: RemoteCorrelation,
  step: keyof typeof STEPS,
): RemoteSessionTypedError {
  const { workspaceId } = correlation;
  if (error instanceof RemoteSessionLostError) {
    log.error({ ...correlation }, loggedMessage(error));
    return error;
  }
  if (isUnreachable(error)) {
    log.error({ ...correlation }, loggedMessage(error), error);
    const message = `Could not reach remote workspace '${workspaceId}' — the worker did not answer. The workspace may be suspended or still starting; check it, then retry.`;
    return new RemoteSessionUnreachableError(message, error);
  }
  log.error({ ...correlation }, `remote workspace worker session ${step} failed: ${loggedMessage(error)}`, error);
  return new RemoteSessionError(retryCopy(`Could not ${STEPS[step]} on remote workspace '${workspaceId}'`), error);
}

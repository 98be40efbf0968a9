// Retries if a connection to a remote session drops or can't be established. Determines the delays, the time limit, and
// which failures are final.
import { errorMessage, RemoteWorkspacesNotConfiguredError } from '@/main/core/errors';
import { createLogger } from '@/main/core/logging';
import {
  RemoteSessionError,
  RemoteSessionHarnessExitedError,
  RemoteSessionLostError,
  RemoteSessionTakenOverError,
  RemoteSessionUnreachableError,
} from '@/main/core/remoteSessionErrors';
import { logLifecycle, type RemoteCorrelation } from '../correlation';
import { pause } from './pause';
import { type CloseRecord, closeReasonForLog } from './workerStream';

const log = createLogger('remoteWorkspaces.supervisor');

const RETRY_DELAYS_MS = [1000, 2000, 4000, 8000, 16_000];
const STEADY_STATE_DELAY_MS = 30_000;
const RETRY_BUDGET_MS = 5 * 60_000;
export const INITIAL_ATTACH_BUDGET_MS = 60_000;
/**
 * In this order: a normal close, a final close by the worker, a takeover by another client, and the end of the agent.
 */
const FATAL_CLOSE_CODES = [1000, 4001, 4002, 4003];

const delayFor = (step: number): number => RETRY_DELAYS_MS[step] ?? STEADY_STATE_DELAY_MS;

/** Returns the error if the close is final, or undefined if it is worth reconnecting. */
export function classifyFatalClose({ code, reason, error }: CloseRecord): Error | undefined {
  if (error || !FATAL_CLOSE_CODES.includes(code)) return error;
  return new RemoteSessionError(`the worker closed the connection (code ${code}${reason && `: ${reason}`})`);
}

/** Properties of a close for the log. */
export const closeForLog = (close: CloseRecord): Record<string, unknown> => ({
  code: close.code,
  reason: closeReasonForLog(close.reason),
  classification: classifyFatalClose(close) ? 'fatal' : 'retryable',
});

const isTerminalError = (error: unknown): boolean =>
  error instanceof RemoteSessionLostError ||
  error instanceof RemoteSessionTakenOverError ||
  error instanceof RemoteSessionHarnessExitedError;

/** The user is waiting for the first connection, so problems that only the user can solve are reported immediately. */
const isInitialDialTerminal = (error: unknown): boolean =>
  isTerminalError(error) ||
  error instanceof RemoteSessionUnreachableError ||
  error instanceof RemoteWorkspacesNotConfiguredError;

const asError = (value: unknown): Error => (value instanceof Error ? value : new Error(errorMessage(value)));

/** Retries until the first connection is established. */
export async function retryInitialDial<T>(
  dial: (step: number) => Promise<T>,
  budgetMs: number,
  stopSignal: AbortSignal,
): Promise<T> {
  const deadline = Date.now() + budgetMs;
  let lastError: Error | undefined;
  for (let step = 0; ; step++) {
    if (stopSignal.aborted) throw new RemoteSessionError('the attach was stopped before it connected');
    if (Date.now() >= deadline) throw lastError ?? new RemoteSessionError('the attach dial kept failing');
    try {
      return await dial(step);
    } catch (error) {
      if (isInitialDialTerminal(error)) throw error;
      lastError = asError(error);
    }
    await pause(Math.max(0, Math.min(delayFor(step), deadline - Date.now())), stopSignal);
  }
}

export interface SupervisedConnection {
  /** Resolves when the link ends, unless the owner closed it. */
  closed: Promise<CloseRecord>;
  /** Called by the owner to close the link. */
  close(): void;
}

export type SupervisorOutcome = { kind: 'stopped' } | { kind: 'fatal' | 'gave-up'; error: Error };

const STOPPED: SupervisorOutcome = { kind: 'stopped' };

/** Supervises the connections of a remote session, from the first one to the final end. */
export class ReconnectSupervisor {
  private readonly stopping = new AbortController();
  private readonly stopSignal = this.stopping.signal;
  private readonly stopped = new Promise<void>((resolve) => {
    this.stopSignal.addEventListener('abort', () => resolve());
  });

  constructor(
    private readonly options: {
      /** Opens a new connection. Attempts are numbered consecutively for the whole session. */
      connect(attempt: number): Promise<SupervisedConnection>;
      logContext?: Partial<RemoteCorrelation>;
    },
  ) {}

  /** Closes the connection from this side. The session in the workspace continues. */
  stop(): void {
    this.stopping.abort();
  }

  async run(initial: SupervisedConnection, initialAttempt = 1): Promise<SupervisorOutcome> {
    const outcome = await this.supervise(initial, initialAttempt);
    const error = outcome.kind === 'stopped' ? {} : { error: outcome.error.name };
    this.report('supervisor-terminal', { kind: outcome.kind, ...error });
    return outcome;
  }

  private async supervise(initial: SupervisedConnection, initialAttempt: number): Promise<SupervisorOutcome> {
    let attempt = initialAttempt;
    let connection = initial;
    for (;;) {
      const end = await this.awaitEnd(connection);
      if (end) return end;
      const redialled = await this.redial(attempt);
      if ('kind' in redialled) return redialled;
      ({ attempt, connection } = redialled);
    }
  }

  /** Returns the final outcome, or undefined if the connection only dropped. */
  private async awaitEnd(connection: SupervisedConnection): Promise<SupervisorOutcome | undefined> {
    const close = await Promise.race([connection.closed, this.stopped]);
    if (!close || this.stopSignal.aborted) {
      connection.close();
      return STOPPED;
    }
    this.report('close', closeForLog(close));
    const error = classifyFatalClose(close);
    return error && { kind: 'fatal', error };
  }

  /** Retries for a few minutes, with increasing delays. */
  private async redial(
    lastAttempt: number,
  ): Promise<SupervisorOutcome | { attempt: number; connection: SupervisedConnection }> {
    const dropped = Date.now();
    let lastError: Error | undefined;
    for (let step = 0; ; step++) {
      if (Date.now() - dropped >= RETRY_BUDGET_MS) {
        return { kind: 'gave-up', error: lastError ?? new RemoteSessionError('the worker connection kept dropping') };
      }
      const attempt = lastAttempt + step + 1;
      const delayMs = delayFor(step);
      this.report('supervisor-retry', { attempt, delayMs, ...(lastError && { error: lastError.name }) });
      await pause(delayMs, this.stopSignal);
      if (this.stopSignal.aborted) return STOPPED;
      try {
        const connection = await this.options.connect(attempt);
        this.report('supervisor-redial-ok', { attempt });
        return { attempt, connection };
      } catch (error) {
        if (this.stopSignal.aborted) return STOPPED;
        lastError = asError(error);
        if (isTerminalError(error)) return { kind: 'fatal', error: lastError };
      }
    }
  }

  private report(event: string, properties: Record<string, unknown>): void {
    logLifecycle(log, this.options.logContext ?? {}, event, properties);
  }
}

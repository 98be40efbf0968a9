// What happens when a link to a remote session cannot be made or drops: how long and how often it is tried again, and
// which ends are final.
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
/** The worker's own normal end, one that it calls final, a takeover, and the agent's end. */
const FATAL_CLOSE_CODES = [1000, 4001, 4002, 4003];

const delayFor = (step: number): number => RETRY_DELAYS_MS[step] ?? STEADY_STATE_DELAY_MS;

/** The final failure that a close means; nothing when the link is worth another try. */
export function classifyFatalClose({ code, reason, error }: CloseRecord): Error | undefined {
  if (error || !FATAL_CLOSE_CODES.includes(code)) return error;
  return new RemoteSessionError(`the worker closed the connection (code ${code}${reason && `: ${reason}`})`);
}

/** What the log says of a close. */
export const closeForLog = (close: CloseRecord): Record<string, unknown> => ({
  code: close.code,
  reason: closeReasonForLog(close.reason),
  classification: classifyFatalClose(close) ? 'fatal' : 'retryable',
});

const isTerminalError = (error: unknown): boolean =>
  error instanceof RemoteSessionLostError ||
  error instanceof RemoteSessionTakenOverError ||
  error instanceof RemoteSessionHarnessExitedError;

/** The user waits for the first connection, so what only they can mend is told at once. */
const isInitialDialTerminal = (error: unknown): boolean =>
  isTerminalError(error) ||
  error instanceof RemoteSessionUnreachableError ||
  error instanceof RemoteWorkspacesNotConfiguredError;

const asError = (value: unknown): Error => (value instanceof Error ? value : new Error(errorMessage(value)));

/** Dials until the first connection is up. */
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
  /** Comes when the link ends without the owner asking. */
  closed: Promise<CloseRecord>;
  /** The owner's own end. */
  close(): void;
}

export type SupervisorOutcome = { kind: 'stopped' } | { kind: 'fatal' | 'gave-up'; error: Error };

const STOPPED: SupervisorOutcome = { kind: 'stopped' };

/** Watches over the connections of one remote session, from its first to its final end. */
export class ReconnectSupervisor {
  private readonly stopping = new AbortController();
  private readonly stopSignal = this.stopping.signal;
  private readonly stopped = new Promise<void>((resolve) => {
    this.stopSignal.addEventListener('abort', () => resolve());
  });

  constructor(
    private readonly options: {
      /** Dials anew; the attempts of a session are numbered through. */
      connect(attempt: number): Promise<SupervisedConnection>;
      logContext?: Partial<RemoteCorrelation>;
    },
  ) {}

  /** Ends the session's connections from our side; the session in the workspace goes on. */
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

  /** How the connection ended the session's lifecycle; nothing when it only dropped. */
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

  /** Tries for some minutes, ever more slowly. */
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

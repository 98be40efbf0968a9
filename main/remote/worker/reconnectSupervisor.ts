// Retries if a connection to a remote session drops or can't be established. Determines the delays, when the user is
// told, and which failures are final.
import { errorMessage, RemoteWorkspacesNotConfiguredError } from '@/main/core/errors';
import { createLogger } from '@/main/core/logging';
import {
  isTerminalError,
  RemoteSessionError,
  RemoteSessionUnreachableError,
  RemoteWorkspaceSuspendedError,
} from '@/main/core/remoteSessionErrors';
import { logLifecycle, type RemoteCorrelation } from '../correlation';
import { pause } from './pause';
import { type CloseRecord, closeReasonForLog } from './workerStream';

const log = createLogger('remoteWorkspaces.supervisor');

const RETRY_DELAYS_MS = [1000, 2000, 4000, 8000, 16_000];
const STEADY_STATE_DELAY_MS = 30_000;
const LONGEST_ATTEMPT_MS = 60_000;
/** A connection that is lost for this long is reported to the user. */
const OUTAGE_MS = 5 * 60_000;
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

/** True for problems that only the user can solve. They are reported immediately if the user is waiting. */
export const isInitialDialTerminal = (error: unknown): boolean =>
  isTerminalError(error) ||
  error instanceof RemoteWorkspaceSuspendedError ||
  error instanceof RemoteSessionUnreachableError ||
  error instanceof RemoteWorkspacesNotConfiguredError;

export const stoppedError = () => new RemoteSessionError('the attach was stopped before it connected');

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
    if (stopSignal.aborted) throw stoppedError();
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

export type SupervisorOutcome = { kind: 'stopped' } | { kind: 'fatal'; error: Error };

const STOPPED: SupervisorOutcome = { kind: 'stopped' };

export interface SupervisorOptions {
  /**
   * Opens a new connection. The attempts are numbered for the log. `isRequested` is true if the user is waiting for the
   * connection.
   */
  connect(attempt: number, isRequested: boolean): Promise<SupervisedConnection>;
  /** Called after each failed attempt once a connection has been lost for several minutes. */
  onOutage(error: Error): void;
  logContext?: Partial<RemoteCorrelation>;
}

/** Supervises the connections of a remote session, from the first one to the final end. */
export class ReconnectSupervisor {
  private readonly stopping = new AbortController();
  private readonly stopSignal = this.stopping.signal;
  private readonly stopped = new Promise<void>((resolve) => {
    this.stopSignal.addEventListener('abort', () => resolve());
  });
  private isConnected = false;
  /** Why there will be no further connection. */
  private finalError: Error | undefined;
  /** The calls of `reconnect` that are waiting. An error rejects them. */
  private requests: ((error?: Error) => void)[] = [];
  private endDelay = () => {};

  constructor(private readonly options: SupervisorOptions) {}

  /** Closes the connection from this side. The session in the workspace continues. */
  stop(): void {
    this.stopping.abort();
    this.endDelay();
  }

  /**
   * Resolves when the session is connected. If the connection was lost, tries to restore it immediately, and rejects if
   * that fails. Further attempts follow either way.
   */
  reconnect(): Promise<void> {
    if (this.isConnected) return Promise.resolve();
    if (this.finalError) return Promise.reject(this.finalError);
    return new Promise((resolve, reject) => {
      this.requests.push((error) => (error ? reject(error) : resolve()));
      this.endDelay();
    });
  }

  private answerRequests(error?: Error): void {
    for (const answer of this.requests.splice(0)) answer(error);
  }

  async run(initial: SupervisedConnection, initialAttempt = 1): Promise<SupervisorOutcome> {
    const outcome = await this.supervise(initial, initialAttempt);
    this.finalError = outcome.kind === 'stopped' ? stoppedError() : outcome.error;
    this.answerRequests(this.finalError);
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
    this.isConnected = true;
    this.answerRequests();
    const close = await Promise.race([connection.closed, this.stopped]);
    this.isConnected = false;
    if (!close || this.stopSignal.aborted) {
      connection.close();
      return STOPPED;
    }
    this.report('close', closeForLog(close));
    const error = classifyFatalClose(close);
    return error && { kind: 'fatal', error };
  }

  /** Retries with increasing delays until the session is connected again, or until retrying can't help. */
  private async redial(
    lastAttempt: number,
  ): Promise<SupervisorOutcome | { attempt: number; connection: SupervisedConnection }> {
    let downMs = 0;
    let lastError: Error | undefined;
    for (let step = 0; ; step++) {
      const attempt = lastAttempt + step + 1;
      const delayMs = delayFor(step);
      this.report('supervisor-retry', { attempt, delayMs, ...(lastError && { error: lastError.name }) });
      const begun = Date.now();
      await this.delay(delayMs);
      if (this.stopSignal.aborted) return STOPPED;
      const isRequested = this.requests.length > 0;
      try {
        const connection = await this.options.connect(attempt, isRequested);
        this.report('supervisor-redial-ok', { attempt });
        return { attempt, connection };
      } catch (error) {
        if (this.stopSignal.aborted) return STOPPED;
        lastError = asError(error);
        // Only the user's requests resume the workspace.
        const staysSuspended = error instanceof RemoteWorkspaceSuspendedError && this.requests.length === 0;
        if (staysSuspended || isTerminalError(error)) return { kind: 'fatal', error: lastError };
      }
      if (isRequested) this.answerRequests(lastError);
      // If an attempt seems to have taken longer, the computer was asleep.
      downMs += Math.min(Date.now() - begun, LONGEST_ATTEMPT_MS);
      if (downMs >= OUTAGE_MS) this.options.onOutage(lastError);
    }
  }

  /** Ends early if the supervisor is stopped, or if the user needs the connection. */
  private async delay(durationMs: number): Promise<void> {
    if (this.requests.length > 0) return;
    const ended = new AbortController();
    this.endDelay = () => ended.abort();
    await pause(durationMs, ended.signal);
  }

  private report(event: string, properties: Record<string, unknown>): void {
    logLifecycle(log, this.options.logContext ?? {}, event, properties);
  }
}

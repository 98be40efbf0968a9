// Every terminal that the user works in, wherever it runs. For each key it holds at most one attempt: while that opens,
// all who ask for it share it, and what is typed waits.
import { randomUUID } from 'node:crypto';
import type { MainEventOf } from '@/bridge/events';
import { interactivePtyKeyOwnedBy, isCliPtyKey } from '@/shared/utils/ptyKeys';
import type { PtyCreateOptions, PtyExit, PtyListener, PtyManager } from './ptyManager';

const DEFAULT_SETUP_TIMEOUT_MS = 30_000;

export interface TerminalSize {
  cols: number;
  rows: number;
}

/** A program on this machine. */
export type LocalTerminal = { kind: 'local' } & Omit<PtyCreateOptions, 'attemptId' | 'signal' | keyof TerminalSize>;
export type RemoteTerminal = { kind: 'remote'; workspaceId: string; cwd: string };
/** A shell where the session works. */
export type SessionTerminal = { kind: 'session'; sessionId: string };

export interface PtyConnection {
  write(data: string): void;
  resize(cols: number, rows: number): void;
  /** The program waits as soon as what lies between can hold no more of its output. */
  pause(): void;
  resume(): void;
  /** The newest of what it has printed. */
  replay(): string;
  /** Ends the program; nothing more is heard of it. Settles when it has ended, where that can be known. */
  close(): void | Promise<void>;
}

export interface PtyAttempt extends TerminalSize {
  ptyKey: string;
  attemptId: string;
  /** Aborted when nobody waits for the terminal any more. */
  signal: AbortSignal;
}

export interface PtyBackend<Target> {
  open(target: Target, attempt: PtyAttempt, listener: PtyListener): Promise<PtyConnection>;
}

export type OpenOptions = TerminalSize & (SessionTerminal | LocalTerminal);

export interface AttemptClosed extends PtyExit {
  ptyKey: string;
  attemptId: string;
}

interface TerminalAttempt {
  ptyKey: string;
  attemptId: string;
  controller: AbortController;
  /** Once the backend is ready. */
  connection?: PtyConnection;
  /** What was typed before that, and the last size that was asked for. */
  writes: string[];
  size?: TerminalSize;
  /** Everybody who opens it gets this promise. */
  opened: Promise<void>;
  settle(reason?: unknown): void;
  isEnding: boolean;
}

export interface TerminalSessionOptions {
  nativePty: Pick<PtyManager, 'kill' | 'list'>;
  onData(event: Omit<MainEventOf<'terminalData'>, 'type'>): void;
  /** The program ended by itself. */
  onExit(event: Omit<MainEventOf<'ptyExit'>, 'type'>): void;
  setupTimeoutMs?: number;
}

export class TerminalSessionManager {
  private readonly attempts = new Map<string, TerminalAttempt>();
  private readonly closeListeners = new Set<(closed: AttemptClosed) => void>();
  private isDisposed = false;

  constructor(
    private readonly backend: PtyBackend<SessionTerminal | LocalTerminal>,
    private readonly options: TerminalSessionOptions,
  ) {}

  /** Starts the terminal, or shows the one that runs: a shell then sends again what it still holds of its output. */
  async open(ptyKey: string, options: OpenOptions): Promise<void> {
    if (this.isDisposed) throw new Error('The terminal session manager is disposed.');
    const attempt = this.attempts.get(ptyKey);
    if (!attempt) return this.start(ptyKey, options);
    if (!attempt.connection) return attempt.opened;
    attempt.connection.resize(options.cols, options.rows);
    const data = isCliPtyKey(ptyKey) ? '' : attempt.connection.replay();
    if (data) this.options.onData({ ptyKey, data, replay: true });
  }

  write(ptyKey: string, data: string): void {
    const attempt = this.attempts.get(ptyKey);
    if (attempt?.connection) attempt.connection.write(data);
    else attempt?.writes.push(data);
  }

  resize(ptyKey: string, cols: number, rows: number): void {
    const attempt = this.attempts.get(ptyKey);
    if (attempt?.connection) attempt.connection.resize(cols, rows);
    else if (attempt) attempt.size = { cols, rows };
  }

  /** Before the backend is ready there is nothing to hold back. */
  pause(ptyKey: string): void {
    this.attempts.get(ptyKey)?.connection?.pause();
  }

  resume(ptyKey: string): void {
    this.attempts.get(ptyKey)?.connection?.resume();
  }

  /** Settles when the program has ended; one that has ended already is forgotten with its output. */
  async close(ptyKey: string): Promise<void> {
    const attempt = this.attempts.get(ptyKey);
    await (attempt ? this.cancel(attempt) : this.options.nativePty.kill(ptyKey));
  }

  async closeForSession(sessionId: string): Promise<void> {
    const ptyKeys = [...new Set([...this.attempts.keys(), ...this.options.nativePty.list()])];
    const owned = ptyKeys.filter((ptyKey) => interactivePtyKeyOwnedBy(ptyKey, sessionId));
    await Promise.all(owned.map((ptyKey) => this.close(ptyKey)));
  }

  /** Also while it opens, and while the listeners are told of its end. */
  isCurrentAttempt(ptyKey: string, attemptId: string): boolean {
    return this.attempts.get(ptyKey)?.attemptId === attemptId;
  }

  /** Called for each terminal that was closed or ended by itself. The answer takes the listener away. */
  onAttemptClosed(listener: (closed: AttemptClosed) => void): () => void {
    this.closeListeners.add(listener);
    return () => this.closeListeners.delete(listener);
  }

  dispose(): void {
    this.isDisposed = true;
    this.closeListeners.clear();
    for (const attempt of this.attempts.values()) this.cancel(attempt);
  }

  private start(ptyKey: string, { cols, rows, ...target }: OpenOptions): Promise<void> {
    const { setupTimeoutMs = DEFAULT_SETUP_TIMEOUT_MS } = this.options;
    const attemptId = randomUUID();
    const controller = new AbortController();
    let settle: TerminalAttempt['settle'] = () => {};
    const opened = new Promise<void>((resolve, reject) => {
      const timer = setTimeout(() => {
        this.cancel(attempt, new Error(`The terminal open exceeded its ${setupTimeoutMs}ms setup deadline.`));
      }, setupTimeoutMs);
      settle = (reason) => {
        clearTimeout(timer);
        if (reason === undefined) resolve();
        else reject(reason as Error);
      };
    });
    const attempt: TerminalAttempt = { ptyKey, attemptId, controller, writes: [], opened, settle, isEnding: false };
    this.attempts.set(ptyKey, attempt);
    const { signal } = controller;
    this.backend
      .open(
        target,
        { ptyKey, attemptId, cols, rows, signal },
        {
          data: (data) => {
            if (this.isOpen(attempt)) this.options.onData({ ptyKey, data });
          },
          close: (exit) => this.completeBackendClose(attempt, exit),
        },
      )
      .then((connection) => this.adopt(attempt, connection))
      .catch((error: unknown) => this.cancel(attempt, error));
    return opened;
  }

  private isOpen(attempt: TerminalAttempt): boolean {
    return !attempt.isEnding && this.attempts.get(attempt.ptyKey) === attempt;
  }

  private adopt(attempt: TerminalAttempt, connection: PtyConnection): void {
    if (!this.isOpen(attempt)) return void connection.close();
    attempt.connection = connection;
    if (attempt.size) connection.resize(attempt.size.cols, attempt.size.rows);
    for (const data of attempt.writes.splice(0)) connection.write(data);
    attempt.settle();
  }

  private completeBackendClose(attempt: TerminalAttempt, exit: PtyExit): void {
    if (!this.isOpen(attempt)) return;
    this.options.onExit({ ptyKey: attempt.ptyKey, ...exit });
    this.end(attempt, exit);
    attempt.settle();
  }

  /** With a reason the open fails, and nobody else needs to know: the terminal was never there. */
  private cancel(attempt: TerminalAttempt, reason?: unknown): void | Promise<void> {
    if (!this.isOpen(attempt)) return undefined;
    const { connection, controller } = attempt;
    if (reason === undefined) this.end(attempt, {});
    else this.attempts.delete(attempt.ptyKey);
    attempt.settle(reason);
    controller.abort(reason);
    return connection?.close();
  }

  private end(attempt: TerminalAttempt, exit: PtyExit): void {
    const { ptyKey, attemptId } = attempt;
    attempt.isEnding = true;
    for (const listener of this.closeListeners) listener({ ptyKey, attemptId, ...exit });
    this.attempts.delete(ptyKey);
  }
}

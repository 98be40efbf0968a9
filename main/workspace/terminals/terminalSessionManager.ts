// Manages all terminals that the user works in, local and remote. Each key has at most one attempt. While it opens, all
// callers share it, and typed text is queued.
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
/** A shell on the machine where the session runs. */
export type SessionTerminal = { kind: 'session'; sessionId: string };

export interface PtyConnection {
  write(data: string): void;
  resize(cols: number, rows: number): void;
  /** The program blocks as soon as the buffers on the way are full. */
  pause(): void;
  resume(): void;
  /** Returns text that reproduces what the terminal shows. */
  replay(): string;
  /** Ends the program, which then reports nothing more. Resolves when it has ended, if that can be known. */
  close(): void | Promise<void>;
}

export interface PtyAttempt extends TerminalSize {
  ptyKey: string;
  attemptId: string;
  /** Aborted when nothing needs the terminal any more. */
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
  /** Set once the backend is ready. */
  connection?: PtyConnection;
  /** What was typed before the backend was ready, and the last requested size. */
  writes: string[];
  size?: TerminalSize;
  /** Shared by all callers that open the terminal. */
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

  /** Starts the terminal, or shows a running one. The stored output of a running shell is sent again. */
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

  /** Does nothing before the backend is ready, because there is no output yet. */
  pause(ptyKey: string): void {
    this.attempts.get(ptyKey)?.connection?.pause();
  }

  resume(ptyKey: string): void {
    this.attempts.get(ptyKey)?.connection?.resume();
  }

  /** Resolves when the program has ended. If it had already ended, its output is discarded. */
  async close(ptyKey: string): Promise<void> {
    const attempt = this.attempts.get(ptyKey);
    await (attempt ? this.cancel(attempt) : this.options.nativePty.kill(ptyKey));
  }

  async closeForSession(sessionId: string): Promise<void> {
    const ptyKeys = [...new Set([...this.attempts.keys(), ...this.options.nativePty.list()])];
    const owned = ptyKeys.filter((ptyKey) => interactivePtyKeyOwnedBy(ptyKey, sessionId));
    await Promise.all(owned.map((ptyKey) => this.close(ptyKey)));
  }

  /** Returns true even while the terminal is opening, and while listeners are notified of its end. */
  isCurrentAttempt(ptyKey: string, attemptId: string): boolean {
    return this.attempts.get(ptyKey)?.attemptId === attemptId;
  }

  /**
   * The listener is called for each terminal that was closed or ended by itself. Returns a function that removes the
   * listener.
   */
  onAttemptClosed(listener: (closed: AttemptClosed) => void): () => void {
    this.closeListeners.add(listener);
    return () => this.closeListeners.delete(listener);
  }

  dispose(): void {
    this.isDisposed = true;
    this.closeListeners.clear();
    for (const attempt of this.attempts.values()) void this.cancel(attempt);
  }

  private start(ptyKey: string, { cols, rows, ...target }: OpenOptions): Promise<void> {
    const { setupTimeoutMs = DEFAULT_SETUP_TIMEOUT_MS } = this.options;
    const attemptId = randomUUID();
    const controller = new AbortController();
    let settle: TerminalAttempt['settle'] = () => {};
    const opened = new Promise<void>((resolve, reject) => {
      const timer = setTimeout(() => {
        void this.cancel(attempt, new Error(`The terminal open exceeded its ${setupTimeoutMs}ms setup deadline.`));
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

  /** If a reason is given, `open` rejects with it and no listener is notified, because the terminal never existed. */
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

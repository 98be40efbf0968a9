// Owns all pseudo-terminals: the shells of a session and the agent's own interface. Each has a key
// (shared/utils/ptyKeys.ts) that stays the same when its program is restarted. Each start is an attempt with its own
// id.
import { EventEmitter } from 'node:events';
import { setImmediate, setTimeout } from 'node:timers/promises';
import { addAllocBytes } from '@/main/core/diagnostics/memory/counters';
import { foregroundGroup, hangUpJobs, signalGroup } from './foregroundGroup';
import { ReplayBuffer } from './replayBuffer';
import { buildSpawnEnv, buildWindowsSpawnEnv, defaultShell, type PtyCommand, shellCommand } from './spawnEnvironment';
import type { PtyProcess } from './ptyProcess';
import { checkProgram, spawnPty } from './spawnPty';

/** On exit, how long to wait for programs after SIGHUP, and again after SIGKILL. */
const PTY_DISPOSE_DRAIN_TIMEOUT_MS = 500;
const PTY_DISPOSE_DRAIN_POLL_MS = 10;
/** How long a program may take to end after its terminal is closed. */
const HANGUP_GRACE_MS = 2_000;
const HANGUP_POLL_MS = 10;

export interface PtyCreateOptions {
  attemptId: string;
  cwd: string;
  cols: number;
  rows: number;
  /** The user's shell if omitted. */
  command?: PtyCommand;
  env?: Record<string, string>;
  /** Aborted when the terminal is no longer needed. */
  signal: AbortSignal;
}

export interface PtyOutput {
  ptyKey: string;
  attemptId: string;
  data: string;
}

export interface PtyExit {
  exitCode?: number;
  /** Set only if a signal ended the program. */
  signal?: number;
}

/** Receives the output and the end of one attempt's program. Nothing is reported after the program was killed. */
export interface PtyListener {
  data(text: string): void;
  /** The program ended by itself, and all its output has been reported. */
  close(exit: PtyExit): void;
}

interface PtyRecord {
  attemptId: string;
  process: PtyProcess;
  buffer: ReplayBuffer;
  exit?: PtyExit;
}

export class PtyManager extends EventEmitter<{ output: [PtyOutput] }> {
  /** Includes programs that have ended by themselves, because their output can still be read. */
  private readonly sessions = new Map<string, PtyRecord>();
  /** All programs that still run, including those that are taking their time to end. */
  private readonly running = new Set<PtyProcess>();
  /** The foreground process groups of terminals that are being closed. */
  private readonly closing = new Set<number>();

  constructor(private readonly harnessPathDir: string | null = null) {
    super();
  }

  /** Throws if the program can't be started. Does nothing if the terminal already has a running program. */
  async create(ptyKey: string, options: PtyCreateOptions, listener: PtyListener): Promise<void> {
    if (this.has(ptyKey)) return;
    this.sessions.delete(ptyKey);
    const { attemptId, cwd, cols, rows, command, env: override } = options;
    const shell = defaultShell();
    const buildEnv = process.platform === 'win32' ? buildWindowsSpawnEnv : buildSpawnEnv;
    const env = buildEnv({ override, shell, harnessPathDir: this.harnessPathDir, isShell: !command });
    const program = { ...(command ?? shellCommand(shell)), cwd, cols, rows, env };
    await checkProgram(program);
    options.signal.throwIfAborted();
    const buffer = new ReplayBuffer(cols, rows);
    const isCurrent = () => this.sessions.get(ptyKey) === record;
    const pty = spawnPty(program, {
      data: (data) => {
        if (!isCurrent()) return;
        addAllocBytes('pty_output', Buffer.byteLength(data));
        buffer.add(data);
        this.emit('output', { ptyKey, attemptId, data });
        listener.data(data);
      },
      exit: (exitCode, signal) => {
        this.running.delete(pty);
        if (!isCurrent()) return;
        record.exit = { exitCode, ...(signal !== undefined && { signal }) };
        listener.close(record.exit);
      },
    });
    const record: PtyRecord = { attemptId, process: pty, buffer };
    this.running.add(pty);
    this.sessions.set(ptyKey, record);
  }

  write(ptyKey: string, data: string): void {
    this.live(ptyKey)?.write(data);
  }

  resize(ptyKey: string, cols: number, rows: number): void {
    this.live(ptyKey)?.resize(cols, rows);
    this.sessions.get(ptyKey)?.buffer.resize(cols, rows);
  }

  /** The program blocks as soon as the system's buffer for its output is full. */
  pause(ptyKey: string): void {
    this.live(ptyKey)?.pause();
  }

  resume(ptyKey: string): void {
    this.live(ptyKey)?.resume();
  }

  /** Returns text that reproduces the terminal, or an empty text for an unknown key. */
  getBuffer(ptyKey: string): string {
    return this.sessions.get(ptyKey)?.buffer.read() ?? '';
  }

  /** Returns how the program ended; undefined while it runs. */
  getExit(ptyKey: string): PtyExit | undefined {
    return this.sessions.get(ptyKey)?.exit;
  }

  has(ptyKey: string): boolean {
    return this.live(ptyKey) !== undefined;
  }

  /** Includes terminals whose program has ended by itself. */
  list(): string[] {
    return [...this.sessions.keys()];
  }

  /**
   * Ends the program and discards its output. If `attemptId` is given, does so only for that attempt. Resolves when the
   * program has ended.
   */
  async kill(ptyKey: string, attemptId?: string): Promise<void> {
    const record = this.sessions.get(ptyKey);
    if (!record || (attemptId !== undefined && record.attemptId !== attemptId)) return;
    this.sessions.delete(ptyKey);
    if (!record.exit) await this.hangUp(record.process);
  }

  /**
   * Ends the program and whatever runs in the foreground, and waits for that: an agent that ignores the end of its
   * terminal would continue to write to a log that another agent now uses.
   */
  private async hangUp(pty: PtyProcess): Promise<void> {
    const group = foregroundGroup(pty.pid);
    pty.kill();
    if (group) this.closing.add(group);
    const deadline = Date.now() + HANGUP_GRACE_MS;
    const isAlive = () => this.running.has(pty) || (group !== undefined && signalGroup(group, 0));
    while (isAlive() && Date.now() < deadline) await setTimeout(HANGUP_POLL_MS, undefined, { ref: false });
    this.killIfRunning(pty);
    if (group && this.closing.delete(group)) signalGroup(group, 'SIGKILL');
  }

  private killIfRunning(pty: PtyProcess): void {
    if (!this.running.has(pty)) return;
    hangUpJobs(pty.pid);
    pty.kill('SIGKILL');
  }

  /**
   * Ends all programs on exit. They receive SIGHUP first, because a shell ends its background jobs on SIGHUP, but not
   * on SIGKILL.
   */
  async dispose(): Promise<void> {
    this.sessions.clear();
    this.removeAllListeners();
    for (const pty of this.running) {
      const group = foregroundGroup(pty.pid);
      if (group) this.closing.add(group);
      pty.kill();
    }
    await this.drain();
    for (const pty of this.running) this.killIfRunning(pty);
    for (const group of this.closing) signalGroup(group, 'SIGKILL');
    this.closing.clear();
    await this.drain();
    await setImmediate();
  }

  /** The library reports exits from its own thread, and crashes this process if it ends before that. */
  private async drain(): Promise<void> {
    const deadline = Date.now() + PTY_DISPOSE_DRAIN_TIMEOUT_MS;
    while (this.running.size > 0 && Date.now() < deadline) await setTimeout(PTY_DISPOSE_DRAIN_POLL_MS);
  }

  private live(ptyKey: string): PtyProcess | undefined {
    const record = this.sessions.get(ptyKey);
    return record?.exit ? undefined : record?.process;
  }
}

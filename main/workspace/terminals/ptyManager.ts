// Owns every pseudo-terminal: the shells beside a session and the agent's own interface. Each has a key
// (shared/utils/ptyKeys.ts) that stays the same when its program is started again; each start is an attempt with an id.
import { EventEmitter } from 'node:events';
import { setImmediate, setTimeout } from 'node:timers/promises';
import { addAllocBytes } from '@/main/core/diagnostics/memory/counters';
import { foregroundGroup, hangUpJobs, signalGroup } from './foregroundGroup';
import { ReplayBuffer } from './replayBuffer';
import { buildSpawnEnv, buildWindowsSpawnEnv, defaultShell, type PtyCommand, shellCommand } from './spawnEnvironment';
import type { PtyProcess } from './ptyProcess';
import { checkProgram, spawnPty } from './spawnPty';

/** How long the quit waits for programs that it has hung up, and again for those that it had to kill. */
const PTY_DISPOSE_DRAIN_TIMEOUT_MS = 500;
const PTY_DISPOSE_DRAIN_POLL_MS = 10;
/** How long a program may take to end when its terminal is closed. */
const HANGUP_GRACE_MS = 2_000;
const HANGUP_POLL_MS = 10;

export interface PtyCreateOptions {
  attemptId: string;
  cwd: string;
  cols: number;
  rows: number;
  /** The user's shell without it. */
  command?: PtyCommand;
  env?: Record<string, string>;
  /** Aborted when the terminal is not wanted any more. */
  signal: AbortSignal;
}

export interface PtyOutput {
  ptyKey: string;
  attemptId: string;
  data: string;
}

export interface PtyExit {
  exitCode?: number;
  /** Only when a signal ended it. */
  signal?: number;
}

/** What the program of one attempt does. Nothing comes once it was killed. */
export interface PtyListener {
  data(text: string): void;
  /** It ended by itself, and all of its output has come. */
  close(exit: PtyExit): void;
}

interface PtyRecord {
  attemptId: string;
  process: PtyProcess;
  buffer: ReplayBuffer;
  exit?: PtyExit;
}

export class PtyManager extends EventEmitter<{ output: [PtyOutput] }> {
  /** With those that have ended by themselves: their output can still be read. */
  private readonly sessions = new Map<string, PtyRecord>();
  /** Every program that still runs, also one that was asked to end and takes its time. */
  private readonly running = new Set<PtyProcess>();
  /** What ran in front in the terminals that were just closed. */
  private readonly closing = new Set<number>();

  constructor(private readonly harnessPathDir: string | null = null) {
    super();
  }

  /** Fails when the program cannot be started. Where one runs already, nothing changes. */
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
    const buffer = new ReplayBuffer();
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
  }

  /** The program waits as soon as the system holds as much of its output as it can. */
  pause(ptyKey: string): void {
    this.live(ptyKey)?.pause();
  }

  resume(ptyKey: string): void {
    this.live(ptyKey)?.resume();
  }

  /** The newest 256 KiB of output; empty for a key that it does not hold. */
  getBuffer(ptyKey: string): string {
    return this.sessions.get(ptyKey)?.buffer.read() ?? '';
  }

  /** How the program ended; nothing while it runs. */
  getExit(ptyKey: string): PtyExit | undefined {
    return this.sessions.get(ptyKey)?.exit;
  }

  has(ptyKey: string): boolean {
    return this.live(ptyKey) !== undefined;
  }

  /** Also those whose program has ended by itself. */
  list(): string[] {
    return [...this.sessions.keys()];
  }

  /** Ends the program and forgets its output; only this attempt's when one is named. Settles when it has ended. */
  async kill(ptyKey: string, attemptId?: string): Promise<void> {
    const record = this.sessions.get(ptyKey);
    if (!record || (attemptId !== undefined && record.attemptId !== attemptId)) return;
    this.sessions.delete(ptyKey);
    if (!record.exit) await this.hangUp(record.process);
  }

  /** An agent that ignored the end of its terminal would go on writing the log that another has taken over. */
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

  /** For the quit. A shell ends the jobs in its background when it is hung up, and leaves them when it is killed. */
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

  /** The library tells an exit from a thread of its own, and a process that ends meanwhile crashes. */
  private async drain(): Promise<void> {
    const deadline = Date.now() + PTY_DISPOSE_DRAIN_TIMEOUT_MS;
    while (this.running.size > 0 && Date.now() < deadline) await setTimeout(PTY_DISPOSE_DRAIN_POLL_MS);
  }

  private live(ptyKey: string): PtyProcess | undefined {
    const record = this.sessions.get(ptyKey);
    return record?.exit ? undefined : record?.process;
  }
}

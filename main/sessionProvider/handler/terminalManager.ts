// Runs the shell commands that the agent requests, keeps their output up to a limit, and reports it to the window.
import { spawn, type ChildProcess } from 'node:child_process';
import { childExit } from '@/main/core/childExit';
import { createLogger } from '@/main/core/logging';
import { endWithApplication, OWN_GROUP, stopProcessGroup } from '@/main/core/processGroup';
import type { TerminalExit } from '../types';

const log = createLogger('terminalManager');

const DEFAULT_BYTE_LIMIT = 1_000_000;
/** The maximum size of an answer to the agent, including file contents. A much longer one would freeze the window. */
export const MAX_ANSWER_BYTES = 10 * 1024 * 1024;

export interface TerminalParams {
  args?: string[];
  env?: { name: string; value: string }[];
  cwd: string;
  /** The default is used if this is 0 or absent. */
  outputByteLimit?: number;
  /** The application's id of the session that runs the command. */
  sessionId?: string | null;
}

export interface TerminalEntry {
  readonly proc: ChildProcess;
  /** Standard output and standard error combined, in the order in which they arrived. */
  output: string;
  /** Includes what was dropped. */
  outputBytes: number;
  /** True if the beginning of the output was dropped. The window receives no more output then, but the agent does. */
  truncated: boolean;
  readonly byteLimit: number;
  /** Null while the command runs; -1 if a signal ended it or if it could not be started. */
  exitCode: number | null;
  signal: string | null;
  exitResolvers: ((status: TerminalExit) => void)[];
  readonly sessionId: string | null;
}

export interface TerminalOutputEvent {
  terminalId: string;
  sessionId: string | null;
  chunk: string;
}

export interface TerminalExitEvent {
  terminalId: string;
  sessionId: string | null;
  exitCode: number;
  signal?: string;
}

export class TerminalManager {
  private readonly terminals = new Map<string, TerminalEntry>();
  /** Commands that are running, or that have left programs in the background, with the ids of their sessions. */
  private readonly running = new Map<ChildProcess, string | null>();
  /** Commands that are being terminated and haven't exited yet. */
  private readonly endings = new Set<Promise<void>>();
  private nextTerminalId = 1;
  private sink: ((event: TerminalOutputEvent) => void) | undefined;
  private exitSink: ((event: TerminalExitEvent) => void) | undefined;

  get size(): number {
    return this.terminals.size;
  }

  /** Starts a command and returns immediately. Without arguments, `command` is run by the system's shell. */
  create(command: string, params: TerminalParams): string {
    const terminalId = `term_${this.nextTerminalId++}`;
    const own = Object.fromEntries((params.env ?? []).map(({ name, value }) => [name, value]));
    // Shells set PWD themselves, but a makefile with "rm -r $(PWD)/build" would delete "/build" without it.
    const env = { ...process.env, PWD: params.cwd, ...own };
    const args = params.args ?? [];
    // The input stays an open pipe. If it were empty, "rails generate" would overwrite the user's files instead of waiting
    // for an answer, and "esbuild --watch" would end.
    const proc = spawn(command, args, {
      cwd: params.cwd,
      env,
      shell: args.length === 0,
      windowsHide: true,
      ...OWN_GROUP,
    });
    endWithApplication(proc);
    this.running.set(proc, params.sessionId ?? null);
    proc.once('close', () => this.running.delete(proc));
    const entry: TerminalEntry = {
      proc,
      output: '',
      outputBytes: 0,
      truncated: false,
      byteLimit: Math.min(params.outputByteLimit || DEFAULT_BYTE_LIMIT, MAX_ANSWER_BYTES),
      exitCode: null,
      signal: null,
      exitResolvers: [],
      sessionId: params.sessionId ?? null,
    };
    this.terminals.set(terminalId, entry);

    for (const stream of [proc.stdout, proc.stderr]) {
      // Each stream needs its own decoder: a character may be split between two chunks.
      const decoder = new TextDecoder('utf-8', { ignoreBOM: true });
      stream?.on('data', (chunk: Buffer) => {
        this.collect(terminalId, entry, chunk.length, decoder.decode(chunk, { stream: true }));
      });
      stream?.on('end', () => this.collect(terminalId, entry, 0, decoder.decode()));
    }
    proc.on('error', (error: NodeJS.ErrnoException) => {
      // Log only the code: the message quotes the command, which is part of the conversation.
      log.error('spawn error', error.code);
      this.settle(terminalId, entry, -1, 'SPAWN_ERROR');
    });
    childExit(proc).then(
      (code) => this.settle(terminalId, entry, code ?? -1, proc.signalCode),
      () => this.running.delete(proc),
    );
    return terminalId;
  }

  get(terminalId: string): TerminalEntry | undefined {
    const entry = this.terminals.get(terminalId);
    if (entry?.truncated) trim(entry);
    return entry;
  }

  /**
   * Ends the command and forgets it. Callers that are already waiting for its exit still get an answer. If the command
   * has exited, the programs that it has left in the background continue.
   */
  kill(terminalId: string): void {
    const entry = this.terminals.get(terminalId);
    if (!entry) return;
    if (entry.exitCode === null) this.terminate(entry.proc);
    this.terminals.delete(terminalId);
  }

  release(terminalId: string): void {
    this.kill(terminalId);
  }

  setSink(listener: (event: TerminalOutputEvent) => void): void {
    this.sink = listener;
  }

  onExit(listener: (event: TerminalExitEvent) => void): void {
    this.exitSink = listener;
  }

  /** Ends the session's commands, and the programs that they have left in the background. */
  async endForSession(sessionId: string): Promise<void> {
    for (const [proc, owner] of this.running) if (owner === sessionId) this.terminate(proc);
    await Promise.all(this.endings);
  }

  /** Ends all commands, and the programs that they have left in the background. */
  cleanup(): void {
    for (const proc of this.running.keys()) this.terminate(proc);
    for (const [terminalId, entry] of this.terminals) this.settle(terminalId, entry, -1, 'SIGTERM');
    this.terminals.clear();
  }

  /** Like `cleanup`, but for shutdown: resolves when all commands have exited, so that none of them is left running. */
  async dispose(): Promise<void> {
    this.cleanup();
    await Promise.all(this.endings);
  }

  private terminate(proc: ChildProcess): void {
    this.running.delete(proc);
    const ending = stopProcessGroup(proc).finally(() => this.endings.delete(ending));
    this.endings.add(ending);
  }

  private collect(terminalId: string, entry: TerminalEntry, bytes: number, chunk: string): void {
    entry.output += chunk;
    entry.outputBytes += bytes;
    if (chunk && !entry.truncated) this.sink?.({ terminalId, sessionId: entry.sessionId, chunk });
    entry.truncated ||= entry.outputBytes > entry.byteLimit;
    // Trimming copies the whole output, which would take too long for every chunk. `get` trims the rest.
    if (entry.output.length > entry.byteLimit * 2) trim(entry);
  }

  /** Only the first call counts: a failed start is followed by a close event, and `cleanup` by the exits it causes. */
  private settle(terminalId: string, entry: TerminalEntry, exitCode: number, signal: string | null): void {
    if (entry.exitCode !== null) return;
    entry.exitCode = exitCode;
    entry.signal = signal;
    const status = { exitCode, ...(signal && { signal }) };
    for (const resolve of entry.exitResolvers.splice(0)) resolve(status);
    try {
      this.exitSink?.({ terminalId, sessionId: entry.sessionId, ...status });
    } catch (error) {
      log.warn('terminal exit listener failed', error);
    }
  }
}

/** Drops the beginning of the output, and what is left of a character that was cut. */
function trim(entry: TerminalEntry): void {
  const kept = Buffer.from(entry.output).subarray(-entry.byteLimit).toString();
  entry.output = kept.replace(/^\uFFFD+/, '');
}

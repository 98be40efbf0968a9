// Manages the application process from startup to exit: the folder for its state, the single-instance lock, and all
// requests to quit.
import { spawn, type SpawnOptions } from 'node:child_process';
import { homedir } from 'node:os';
import { join, resolve } from 'node:path';
import type { AppEvents, AppLifecycle } from '../contract';
import { Emitter } from './emitter';
import { InstanceLock } from './instanceLock';
import { isDefaultHandler } from './system';

/**
 * A signal within this time after a request to quit belongs to the same request: a terminal and the parent process may
 * both pass on a signal, and a logout closes the window before it sends one.
 */
const SAME_REQUEST_MS = 1000;
/** The process exits after this time, even if closing the windows fails. */
const EXIT_TIMEOUT_MS = 6000;
/**
 * Kills the process if it hasn't ended after 10 seconds. `process.exit` waits for all threads, so the process would
 * never end if one of them is reading from a disk that doesn't respond.
 */
const KILLER_SCRIPT = '(sleep 10; kill -s KILL "$1") & read -r _; kill 0';

export interface LifecycleContext {
  appName: string;
  /** The program that starts the installed application. */
  launcher?: string;
  /** Whether an update has replaced this version since it was started. */
  isReplaced(): boolean;
  prepare(): Promise<void>;
  hasWindow(): boolean;
  focusWindow(): void;
  /** Closes the windows and completes all pending writes. */
  finish(): Promise<void>;
}

export class ShellLifecycle extends Emitter<AppEvents> implements AppLifecycle {
  private userDataDir: string;
  private ready?: Promise<void>;
  private quitting = false;
  private exiting = false;
  private lastRequest = -Infinity;
  private successor?: [program: string, ...args: string[]];
  private readonly lock = new InstanceLock(
    (argv) => {
      this.emit('second-instance', { argv });
      if (!this.context.hasWindow()) this.emit('activate', undefined);
    },
    () => this.quitting || this.exiting,
  );

  constructor(private readonly context: LifecycleContext) {
    super();
    this.userDataDir = defaultUserDataDir(context.appName);
    for (const signal of ['SIGTERM', 'SIGINT', 'SIGHUP'] as const) process.on(signal, () => this.onSignal());
  }

  getUserDataDir(): string {
    return this.userDataDir;
  }

  setUserDataDir(dir: string): void {
    this.userDataDir = resolve(dir);
  }

  async requestSingleInstanceLock(): Promise<boolean> {
    if (!(await this.lock.take(this.userDataDir, process.argv))) return false;
    if (!this.context.isReplaced()) return true;
    // While this instance waited for an earlier one to exit, that one installed an update. Start the new version
    // instead.
    this.relaunch(this.context.launcher, process.argv.slice(2));
    return false;
  }

  whenReady(): Promise<void> {
    this.ready ??= this.context.prepare();
    return this.ready;
  }

  quit(): void {
    if (this.exiting) return;
    this.quitting = true;
    this.lastRequest = performance.now();
    if (this.allows('before-quit', {})) void this.exit(0);
  }

  async exit(code: number): Promise<never> {
    if (!this.exiting) {
      this.exiting = true;
      setTimeout(() => endProcess(code), EXIT_TIMEOUT_MS);
      await this.context.finish().catch(() => {});
      this.lock.release();
      endProcess(code);
    }
    return new Promise<never>(() => {});
  }

  /**
   * Starts the program again when this process exits. If this one takes long to end, the new process waits for the
   * lock.
   */
  relaunch(executable = this.context.launcher, args: string[] = []): void {
    if (!this.successor) process.once('exit', () => this.startSuccessor());
    this.successor = executable
      ? [executable, ...args]
      : [process.execPath, ...process.execArgv, ...process.argv.slice(1, 2)];
  }

  getExecutablePath(): string {
    return this.context.launcher ?? process.execPath;
  }

  focus(): void {
    this.context.focusWindow();
  }

  isSchemeHandler(scheme: string): Promise<boolean> {
    return isDefaultHandler(scheme, this.context.appName);
  }

  /**
   * Called when the window was closed or its browser has exited. While the application is quitting, this is expected.
   */
  onLastWindowClosed(): void {
    if (!this.quitting && !this.exiting) this.emit('window-all-closed', undefined);
  }

  private startSuccessor(): void {
    const [program, ...args] = this.successor!;
    spawn(program, args, { detached: true, stdio: 'ignore' }).once('error', () => {});
  }

  private onSignal(): void {
    if (performance.now() - this.lastRequest >= SAME_REQUEST_MS) this.quit();
  }
}

export const defaultUserDataDir = (appName: string): string => join(configHome(), appName);

function endProcess(code: number): never {
  try {
    // If this process ends in time, the script's input closes, and the script ends itself without killing anything
    // else.
    const killer = ['-c', KILLER_SCRIPT, 'sh', String(process.pid)];
    const options: SpawnOptions = { cwd: '/', detached: true, stdio: ['pipe', 'ignore', 'ignore'] };
    if (process.platform !== 'win32') spawn('/bin/sh', killer, options).once('error', () => {});
  } finally {
    process.exit(code);
  }
}

function configHome(): string {
  if (process.platform === 'darwin') return join(homedir(), 'Library', 'Application Support');
  if (process.platform === 'win32') return process.env.APPDATA ?? join(homedir(), 'AppData', 'Roaming');
  return process.env.XDG_CONFIG_HOME || join(homedir(), '.config');
}

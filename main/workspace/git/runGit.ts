// Runs the `git` program. Every git command on this machine goes through here.
import { spawn } from 'node:child_process';
import path from 'node:path';
import { childExit } from '@/main/core/childExit';
import { requireResponsive } from '@/main/core/responsiveFolder';
import { endWithApplication, signalProcessGroup, OWN_GROUP } from '@/main/core/processGroup';
import { GIT_OUTPUT_CUT_MARK } from '@/shared/types/git';

/** The limit for standard output. Anything beyond it is dropped. */
const OUTPUT_BYTE_LIMIT = 5 * 1024 * 1024;

/** A shell may have set these variables for one repository. Only the folder may decide which repository is used. */
const UNSET_VARIABLES = [
  ...['GIT_DIR', 'GIT_WORK_TREE', 'GIT_COMMON_DIR', 'GIT_INDEX_FILE', 'GIT_PREFIX'],
  ...['GIT_OBJECT_DIRECTORY', 'GIT_ALTERNATE_OBJECT_DIRECTORIES', 'GIT_SHALLOW_FILE', 'GIT_GRAFT_FILE'],
  ...['GIT_LITERAL_PATHSPECS', 'GIT_GLOB_PATHSPECS', 'GIT_NOGLOB_PATHSPECS', 'GIT_ICASE_PATHSPECS'],
];

/**
 * Fetches and reports the progress, so that a timeout doesn't end a fetch that is only slow. Git reports nothing about
 * large files unless it stores them in a pack.
 */
export const FETCH = ['-c', 'fetch.unpackLimit=1', 'fetch', '--progress'] as const;

/** Git's progress ends with a carriage return, and an error may follow. The errors of ssh end with "\r\n". */
export const PROGRESS_END = /\r(?!\n)/;

export interface GitRunOptions {
  /**
   * How long git may run without reporting any progress. Other messages don't count, because git prints one for each
   * submodule whose server doesn't respond. A command with a timeout also ends when the application exits. Nothing else
   * would end one that hangs.
   */
  timeoutMs?: number;
  /** Passed to git's standard input. */
  input?: string;
  /**
   * Prevents git from fetching what a partial clone lacks, which can run any program that the repository configures as
   * its remote.
   */
  isOffline?: boolean;
  /** The command changes nothing, so it can be ended at the limit for its output. That counts as a success. */
  isQuery?: boolean;
}

interface GitRunEnd {
  stderr: string;
  /** -1 if a signal ended git. */
  exitCode: number;
}

export interface GitRunResult extends GitRunEnd {
  /** Ends with `GIT_OUTPUT_CUT_MARK` if there was more output. */
  stdout: string;
}

/**
 * Rejects only if the folder doesn't respond, or if git can't be started or times out. Git never asks for a password on
 * a terminal.
 */
export async function runGit(cwd: string, args: readonly string[], options?: GitRunOptions): Promise<GitRunResult> {
  const { bytes, isCut, ...end } = await runGitForBytes(cwd, args, options);
  return { stdout: bytes.toString() + (isCut ? GIT_OUTPUT_CUT_MARK : ''), ...end };
}

/** Like `runGit`, but returns the standard output as bytes, for formats that contain byte counts. */
export async function runGitForBytes(
  cwd: string,
  args: readonly string[],
  { timeoutMs, input = '', isOffline, isQuery }: GitRunOptions = {},
): Promise<GitRunEnd & { bytes: Buffer; isCut: boolean }> {
  await requireResponsive(cwd);
  return new Promise((resolve, reject) => {
    // A repository can configure a program as its file monitor, and the user hasn't agreed to run it.
    const child = spawn('git', ['-C', cwd, '-c', 'core.fsmonitor=', ...args], {
      // Node.js blocks until a new process has entered its working directory, which may be on a drive that hangs. So
      // git starts in the root directory and enters the repository itself, through `-C`.
      cwd: path.parse(process.execPath).root,
      env: {
        ...process.env,
        ...Object.fromEntries(UNSET_VARIABLES.map((name) => [name, undefined])),
        GIT_TERMINAL_PROMPT: '0',
        // A command without a timeout outlives the application. Reporting its progress would then end it, because nobody
        // reads its output any more.
        ...(!timeoutMs && { GIT_PROGRESS_DELAY: '1000000' }),
        ...(isOffline && { GIT_ALLOW_PROTOCOL: 'none' }),
      },
      windowsHide: true,
      // In its own session, ssh finds no terminal to ask for a password on, and a kill also reaches git's helper
      // processes.
      ...OWN_GROUP,
    });
    const timer =
      timeoutMs &&
      setTimeout(() => {
        signalProcessGroup(child, 'SIGKILL');
        reject(new Error(`git ${args.join(' ')} timed out after ${timeoutMs}ms`));
      }, timeoutMs);
    // SIGTERM lets git remove its lock files before it exits.
    if (timer) endWithApplication(child, 'SIGTERM');

    const output: Buffer[] = [];
    const errorOutput: Buffer[] = [];
    let size = 0;
    // Hooks and ssh may leave programs in the background.
    childExit(child)
      .then((exitCode) => {
        const isCut = size > OUTPUT_BYTE_LIMIT;
        resolve({
          bytes: Buffer.concat(output),
          isCut,
          stderr: Buffer.concat(errorOutput).toString(),
          exitCode: isQuery && isCut ? 0 : (exitCode ?? -1),
        });
      }, reject)
      .finally(() => clearTimeout(timer));
    // If too many files are open, these streams don't exist and the next line throws. `childExit` then receives the
    // process's error event.
    child.stdout.on('data', (chunk: Buffer) => {
      size += chunk.length;
      if (size <= OUTPUT_BYTE_LIMIT) output.push(chunk);
      else if (isQuery) child.stdout.destroy();
    });
    child.stderr.on('data', (chunk: Buffer) => {
      errorOutput.push(chunk);
      if (timer && PROGRESS_END.test(chunk.toString())) timer.refresh();
    });
    // Git may exit before it has read all input. The exit code shows whether it failed.
    child.stdin.on('error', () => {});
    child.stdin.end(input);
  });
}

/** Rejects with git's error message if the command fails. */
export async function runGitStrict(cwd: string, args: readonly string[], options?: GitRunOptions): Promise<string> {
  const result = await runGit(cwd, args, options);
  if (result.exitCode !== 0) throw new Error(gitFailure(result, args.join(' ')));
  return result.stdout;
}

export const gitFailure = ({ stderr, exitCode }: GitRunResult, command: string): string =>
  stderr.trim() || `git ${command} failed (exit ${exitCode})`;

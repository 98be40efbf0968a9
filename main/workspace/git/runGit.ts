// Runs the `git` program. Every git command of this machine passes through here.
import { spawn } from 'node:child_process';
import path from 'node:path';
import { requireAnswer } from '@/main/core/answeringFolder';
import { endWithApplication, endWithHelpers, OWN_GROUP } from '@/main/core/processGroup';
import { GIT_OUTPUT_CUT_MARK } from '@/shared/types/git';

/** Of the standard output; what comes after it is dropped. */
const OUTPUT_BYTE_LIMIT = 5 * 1024 * 1024;

/** A shell may have set these for one repository. The folder alone says which is meant. */
const UNSET_VARIABLES = [
  ...['GIT_DIR', 'GIT_WORK_TREE', 'GIT_COMMON_DIR', 'GIT_INDEX_FILE', 'GIT_PREFIX'],
  ...['GIT_OBJECT_DIRECTORY', 'GIT_ALTERNATE_OBJECT_DIRECTORIES', 'GIT_SHALLOW_FILE', 'GIT_GRAFT_FILE'],
  ...['GIT_LITERAL_PATHSPECS', 'GIT_GLOB_PATHSPECS', 'GIT_NOGLOB_PATHSPECS', 'GIT_ICASE_PATHSPECS'],
];

export interface GitRunOptions {
  /** A command with a limit also ends with the application: nobody else would end one that hangs. */
  timeoutMs?: number;
  /** What git reads from its standard input. */
  input?: string;
  /** Git fetches what a partial clone lacks, and that can run any program that the repository names as its remote. */
  isOffline?: boolean;
}

interface GitRunEnd {
  stderr: string;
  /** -1 when a signal ended it. */
  exitCode: number;
}

export interface GitRunResult extends GitRunEnd {
  /** Ends with `GIT_OUTPUT_CUT_MARK` when there was more. */
  stdout: string;
}

/**
 * Rejects only when the folder doesn't answer, or git cannot be started or takes too long. It never asks for a password
 * on a terminal.
 */
export async function runGit(cwd: string, args: readonly string[], options?: GitRunOptions): Promise<GitRunResult> {
  const { bytes, isCut, ...end } = await runGitForBytes(cwd, args, options);
  return { stdout: bytes.toString() + (isCut ? GIT_OUTPUT_CUT_MARK : ''), ...end };
}

/** The same with the standard output as it comes, for a format that counts bytes. */
export async function runGitForBytes(
  cwd: string,
  args: readonly string[],
  { timeoutMs, input = '', isOffline }: GitRunOptions = {},
): Promise<GitRunEnd & { bytes: Buffer; isCut: boolean }> {
  await requireAnswer(cwd);
  return new Promise((resolve, reject) => {
    // A repository may name a program as its file monitor, and nobody has agreed to run that.
    const child = spawn('git', ['-C', cwd, '-c', 'core.fsmonitor=', ...args], {
      // Node.js waits until a new process has entered its folder. Git enters the repository's by itself.
      cwd: path.parse(process.execPath).root,
      env: {
        ...process.env,
        ...Object.fromEntries(UNSET_VARIABLES.map((name) => [name, undefined])),
        GIT_TERMINAL_PROMPT: '0',
        ...(isOffline && { GIT_ALLOW_PROTOCOL: 'none' }),
      },
      windowsHide: true,
      // A session of its own: ssh finds no terminal to ask on, and a kill reaches the helpers that git has started.
      ...OWN_GROUP,
    });
    const timer =
      timeoutMs &&
      setTimeout(() => {
        endWithHelpers(child, 'SIGKILL');
        reject(new Error(`git ${args.join(' ')} timed out after ${timeoutMs}ms`));
      }, timeoutMs);
    // Asked to end, git takes its locks away first.
    if (timer) endWithApplication(child, 'SIGTERM');

    const output: Buffer[] = [];
    const complaints: Buffer[] = [];
    let size = 0;
    child.on('error', (error) => {
      clearTimeout(timer);
      reject(error);
    });
    child.on('close', (exitCode) => {
      clearTimeout(timer);
      resolve({
        bytes: Buffer.concat(output),
        isCut: size > OUTPUT_BYTE_LIMIT,
        stderr: Buffer.concat(complaints).toString(),
        exitCode: exitCode ?? -1,
      });
    });
    // Where too many files are open there are no streams. That throws here, after the failure has got its listener.
    child.stdout.on('data', (chunk: Buffer) => {
      size += chunk.length;
      if (size <= OUTPUT_BYTE_LIMIT) output.push(chunk);
    });
    child.stderr.on('data', (chunk: Buffer) => complaints.push(chunk));
    // Git may end before it has read everything. Its exit code tells of that.
    child.stdin.on('error', () => {});
    child.stdin.end(input);
  });
}

/** Rejects with git's own words when it fails. */
export async function runGitStrict(cwd: string, args: readonly string[], options?: GitRunOptions): Promise<string> {
  const result = await runGit(cwd, args, options);
  if (result.exitCode !== 0) throw new Error(gitFailure(result, args.join(' ')));
  return result.stdout;
}

export const gitFailure = ({ stderr, exitCode }: GitRunResult, command: string): string =>
  stderr.trim() || `git ${command} failed (exit ${exitCode})`;

// Options, results and helper functions for commands in a remote workspace.
import { RemoteSessionError } from '@/main/core/remoteSessionErrors';

export interface CommandOptions {
  /** For the whole call, including the time to connect. */
  timeoutMs?: number;
  /** Applies to standard output and standard error separately. */
  maxOutputBytes?: number;
}

export interface CommandResult {
  /** Missing if a signal ended the command, which also counts as a failure. */
  exitCode?: number;
  stdout: string;
  stderr: string;
}

/**
 * Runs commands in a workspace. Every exit code is a valid result; `exec` only rejects if the command could not be run
 * to completion.
 */
export interface CommandRunner {
  exec(workspaceId: string, command: readonly string[], options?: CommandOptions): Promise<CommandResult>;
}

/** Quotes the argument for a POSIX shell. */
export const quoteRemoteArg = (argument: string): string => `'${argument.replaceAll("'", String.raw`'\''`)}'`;

export const exitCodeDetail = ({ exitCode }: CommandResult, command = 'command'): string =>
  `${command} exited with code ${exitCode ?? null}`;

export const execResultDetail = (result: CommandResult): string =>
  result.stderr.trim() || result.stdout.trim() || exitCodeDetail(result);

export const unknownOutcomeCopy = (detail: string): string =>
  `${detail}; the remote outcome is unknown; check the remote outcome before retrying.`;

export async function resolveWorkspaceHome(
  shell: CommandRunner,
  workspaceId: string,
): Promise<{ homePath: string } | { failure: string }> {
  const result = await shell.exec(workspaceId, ['sh', '-c', 'printf %s "$HOME"']);
  if (result.exitCode !== 0) return { failure: result.stderr.trim() || exitCodeDetail(result) };
  const homePath = result.stdout.trim();
  return homePath.startsWith('/') ? { homePath } : { failure: 'home was not an absolute path' };
}

export async function resolveWorkspaceHomeOrThrow(shell: CommandRunner, workspaceId: string): Promise<string> {
  const home = await resolveWorkspaceHome(shell, workspaceId);
  if ('homePath' in home) return home.homePath;
  throw new RemoteSessionError(
    `Could not resolve the workspace home on remote workspace '${workspaceId}': ${home.failure}`,
  );
}

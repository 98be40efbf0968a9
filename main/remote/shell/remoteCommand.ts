// What a command in a remote workspace is made of, and what it answered.
import { RemoteSessionError } from '@/main/core/remoteSessionErrors';

export interface CommandOptions {
  /** For all of the call, the way there included. */
  timeoutMs?: number;
  /** For standard output and standard error each. */
  maxOutputBytes?: number;
}

export interface CommandResult {
  /** Absent when a signal ended it, which is a failure too. */
  exitCode?: number;
  stdout: string;
  stderr: string;
}

/** What runs commands there. Any exit code is a result; it fails only when the command could not be run to its end. */
export interface CommandRunner {
  exec(workspaceId: string, command: readonly string[], options?: CommandOptions): Promise<CommandResult>;
}

/** One word for a POSIX shell, whatever it holds. */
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

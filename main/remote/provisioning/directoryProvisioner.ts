// Creates the folder in a remote workspace for sessions of a project that is not a repository.
import { RemoteSessionError } from '@/main/core/remoteSessionErrors';
import {
  type CommandResult,
  type CommandRunner,
  execResultDetail,
  resolveWorkspaceHomeOrThrow,
} from '../shell/remoteCommand';
import { projectDirectoryPath } from './workspaceLayout';

export class WorkspaceDirectoryProvisioner {
  constructor(private readonly shell: CommandRunner) {}

  async provision({ workspaceId, projectId }: { workspaceId: string; projectId: string }): Promise<string> {
    const directoryPath = projectDirectoryPath(await resolveWorkspaceHomeOrThrow(this.shell, workspaceId), projectId);
    const failure = (result: CommandResult) =>
      new RemoteSessionError(
        `Could not provision the project directory on remote workspace '${workspaceId}': ${execResultDetail(result)}`,
      );
    const found = await this.shell.exec(workspaceId, ['test', '-d', directoryPath]);
    if (found.exitCode === 0) return directoryPath;
    if (found.exitCode !== 1) throw failure(found);
    const made = await this.shell.exec(workspaceId, ['mkdir', '-p', directoryPath]);
    if (made.exitCode !== 0) throw failure(made);
    return directoryPath;
  }
}

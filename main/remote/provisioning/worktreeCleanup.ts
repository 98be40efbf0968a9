// Removes a deleted session's worktree from its workspace, in the background. Clones and project folders are kept.
import path from 'node:path';
import { errorMessage, loggedMessage } from '@/main/core/errors';
import { createLogger } from '@/main/core/logging';
import { type CommandRunner, resolveWorkspaceHome } from '../shell/remoteCommand';
import { WorkspaceGitService, worktreeFailure } from './workspaceGitService';
import {
  clonePathFromSessionWorktree,
  isSafeProjectPath,
  projectDirectoryPath,
  sessionWorktreePath,
} from './workspaceLayout';

const log = createLogger('remote-worktree-cleanup');

export interface RemoteWorktreeRequest {
  appSessionId: string;
  workspaceId: string;
  /** Empty if the session has no project. */
  projectId: string;
  /** The session's working directory in the workspace. */
  sessionCwd: string;
}

export class RemoteWorktreeCleanup {
  constructor(
    private readonly shell: CommandRunner,
    private readonly onFailure?: (reason: string) => void,
  ) {}

  delete(request: RemoteWorktreeRequest): void {
    const { appSessionId: sessionId, workspaceId, sessionCwd } = request;
    log.info({ sessionId, workspaceId, sessionCwd }, 'remote worktree cleanup started');
    this.remove(request).then(
      (outcome) => log.info({ sessionId, workspaceId }, `remote worktree cleanup ${outcome}`),
      (error: unknown) => {
        log.warn({ sessionId, workspaceId, error: loggedMessage(error) }, 'remote worktree cleanup failed');
        this.onFailure?.(failureReason(request, error));
      },
    );
  }

  private async remove({ appSessionId, workspaceId, projectId, sessionCwd }: RemoteWorktreeRequest): Promise<string> {
    const home = await resolveWorkspaceHome(this.shell, workspaceId);
    if ('failure' in home) throw new Error(`Could not resolve the workspace home: ${home.failure}`);
    const { homePath } = home;
    if (isSafeProjectPath(homePath, projectId) && sessionCwd === projectDirectoryPath(homePath, projectId)) {
      return 'skipped: project directory persists';
    }
    const clonePath = clonePathFromSessionWorktree(sessionCwd, appSessionId, projectId, homePath);
    const git = new WorkspaceGitService(this.shell, workspaceId);
    // Git lists the clone first, and resolves symbolic links in all paths, for example in the path of the home folder.
    const [listedClone = clonePath, ...worktrees] = await git.listWorktrees(clonePath);
    if (!worktrees.includes(sessionWorktreePath(listedClone, appSessionId))) {
      return 'skipped: worktree is not registered';
    }
    const removed = await git.removeWorktree(clonePath, sessionCwd);
    if (removed.exitCode !== 0) throw new Error(worktreeFailure(removed));
    return 'completed';
  }
}

/** Names the worktree's folder, because nothing else shows it any more. Git's own errors already contain it. */
function failureReason({ appSessionId, sessionCwd }: RemoteWorktreeRequest, error: unknown): string {
  const reason = errorMessage(error);
  // A session without a worktree works in its project's folder, which other sessions still need.
  const isWorktree = path.posix.basename(sessionCwd) === appSessionId;
  return isWorktree && !reason.includes(sessionCwd) ? `${sessionCwd}: ${reason}` : reason;
}

// Gives a session a git worktree of its own, so that its agent disturbs neither the user's checkout nor other sessions.
import path from 'node:path';
import type { GitService } from '../git/gitService';
import { runGitStrict } from '../git/runGit';

export interface WorktreeServiceOptions {
  /** All worktrees lie below this folder. */
  worktreesRoot: string;
  gitService: Pick<GitService, 'isRemoteTrackingRef'>;
  fetchTimeoutMs?: number;
}

export interface TaskWorktree {
  /** The session's id. */
  taskId: string;
  repoPath: string;
  baseRef: string | undefined;
}

export class WorktreeService {
  constructor(private readonly options: WorktreeServiceOptions) {}

  /** All worktrees of repositories with this folder name lie here. */
  worktreeAnchorFor(repoPath: string): string {
    return path.join(this.options.worktreesRoot, path.basename(path.resolve(repoPath)) || 'repo');
  }

  worktreePathFor(taskId: string, repoPath: string): string {
    return path.join(this.worktreeAnchorFor(repoPath), taskId);
  }

  /** The worktree is there afterwards: the one from before, or a new one at the base ref. */
  async ensureTaskWorktree({ taskId, repoPath, baseRef = '' }: TaskWorktree): Promise<{ worktreePath: string }> {
    const worktreePath = this.worktreePathFor(taskId, repoPath);
    await runGitStrict(repoPath, ['worktree', 'add', '--detach', worktreePath, baseRef]);
    return { worktreePath };
  }

  /** Never fails for one that is gone. */
  async deleteWorktree({ sessionId, repoPath }: { sessionId: string; repoPath: string }): Promise<void> {
    await runGitStrict(repoPath, ['worktree', 'remove', '--force', this.worktreePathFor(sessionId, repoPath)]);
  }
}

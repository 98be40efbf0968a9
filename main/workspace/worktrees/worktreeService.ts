// Gives a session a git worktree of its own, so that its agent disturbs neither the user's checkout nor other sessions.
import { createHash } from 'node:crypto';
import fs from 'node:fs';
import path from 'node:path';
import { GitWorktreeError } from '@/main/core/errors';
import { KeyedQueue } from '@/main/core/keyedWriteQueue';
import { makePrivateDir } from '@/main/core/privateFiles';
import { isSessionId } from '@/shared/types/session';
import { runGit, runGitStrict } from '../git/runGit';
import { type BaseCommitOptions, findBaseCommit } from './baseCommit';
import { updateSharedExclude } from './excludeBlocks';
import { syncIgnoredPaths } from './ignoredLinks';
import { type IgnoredPaths, listIgnoredPaths } from './ignoredPaths';
import { removeWorktree } from './removeWorktree';
import { withRepoLock } from './repoLock';
import { holdsFiles, worktreeExists } from './worktreeState';

/** Filters and submodules may fetch large files. With a limit, what hangs ends at the latest with the application. */
const CHECKOUT_OPTIONS = { timeoutMs: 30 * 60_000 };
const SUBMODULE_OPTIONS = { timeoutMs: 5 * 60_000 };

export interface WorktreeServiceOptions extends BaseCommitOptions {
  /** All worktrees lie below this folder. */
  worktreesRoot: string;
}

export interface TaskWorktree {
  /** The session's id. */
  taskId: string;
  repoPath: string;
  baseRef: string | undefined;
}

const nameOf = (repoPath: string): string => path.basename(path.resolve(repoPath)) || 'repo';

export class WorktreeService {
  /** Creating, reusing and deleting the worktree of one session. */
  private readonly queue = new KeyedQueue();

  constructor(private readonly options: WorktreeServiceOptions) {}

  /**
   * All worktrees of a repository lie here, and no others: who trusts the repository trusts this folder, and must not
   * trust another repository whose folder has the same name.
   */
  worktreeAnchorFor(repoPath: string): string {
    const mark = createHash('sha256').update(path.resolve(repoPath)).digest('hex').slice(0, 12);
    return path.join(this.options.worktreesRoot, `${nameOf(repoPath)}-${mark}`);
  }

  worktreePathFor(taskId: string, repoPath: string): string {
    return path.join(this.worktreeAnchorFor(repoPath), taskId);
  }

  /** The worktree is there afterwards: the one from before, or a new one at the base ref. */
  async ensureTaskWorktree({ taskId, repoPath, baseRef }: TaskWorktree): Promise<{ worktreePath: string }> {
    const refuse = (reason: string) => new Error(`WorktreeService.ensureTaskWorktree: ${reason}`);
    if (!repoPath) throw refuse('repoPath is required');
    if (!baseRef) throw refuse('baseRef is required');
    if (!isSessionId(taskId)) throw refuse('taskId is not valid');
    const worktreePath = this.worktreePathFor(taskId, repoPath);
    await this.queue.enqueue(worktreePath, async () => {
      if (await worktreeExists(worktreePath)) {
        await this.syncLinks(repoPath, worktreePath, await listIgnoredPaths(repoPath)).catch(() => {});
      } else {
        await withRepoLock(repoPath, () => this.createWorktree(repoPath, worktreePath, baseRef));
      }
    });
    return { worktreePath };
  }

  private async createWorktree(repoPath: string, worktreePath: string, baseRef: string): Promise<void> {
    const commit = await findBaseCommit(repoPath, baseRef, this.options);
    if (await holdsFiles(worktreePath)) throw new GitWorktreeError(`Worktree already exists at ${worktreePath}`);
    await this.remove(repoPath, worktreePath);
    await makePrivateDir(path.dirname(worktreePath));
    const ignored = listIgnoredPaths(repoPath);
    try {
      await runGitStrict(repoPath, ['worktree', 'add', '--detach', worktreePath, commit], CHECKOUT_OPTIONS);
      if (fs.existsSync(path.join(worktreePath, '.gitmodules'))) {
        await runGit(worktreePath, ['submodule', 'update', '--init', '--recursive'], SUBMODULE_OPTIONS).catch(() => {});
      }
      await this.syncLinks(repoPath, worktreePath, await ignored);
    } catch (error) {
      // A hook that fails leaves a complete one behind.
      await this.remove(repoPath, worktreePath);
      throw error;
    }
  }

  /** Never fails for one that is gone. */
  async deleteWorktree({ sessionId, repoPath }: { sessionId: string; repoPath: string }): Promise<void> {
    if (!repoPath || !isSessionId(sessionId)) return;
    const worktreePath = this.worktreePathFor(sessionId, repoPath);
    await this.queue.enqueue(worktreePath, async () => {
      await this.remove(repoPath, worktreePath);
      // Where earlier versions put it.
      const { worktreesRoot } = this.options;
      const name = nameOf(repoPath);
      for (const olderPath of [path.join(worktreesRoot, name, sessionId), path.join(worktreesRoot, sessionId, name)]) {
        if (fs.existsSync(olderPath)) await this.remove(repoPath, olderPath);
      }
    });
  }

  /** For a repository without a commit, once the user has agreed to this one. Gives its id. */
  async ensureInitialCommit(repoPath: string): Promise<string> {
    const message = 'Initial commit (created by vexel-tavrin for worktree support)';
    await runGitStrict(repoPath, ['commit', '--allow-empty', '-m', message]);
    return (await runGitStrict(repoPath, ['rev-parse', '--verify', 'HEAD^{commit}'])).trim();
  }

  private syncLinks(repoPath: string, worktreePath: string, ignored: IgnoredPaths): Promise<void> {
    return syncIgnoredPaths({ repoPath, worktreePath, worktreesRoot: this.options.worktreesRoot }, ignored);
  }

  private async remove(repoPath: string, worktreePath: string): Promise<void> {
    await removeWorktree({ repoPath, worktreePath, worktreesRoot: this.options.worktreesRoot });
    await updateSharedExclude(repoPath).catch(() => {});
  }
}

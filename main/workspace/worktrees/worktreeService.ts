// Gives a session its own git worktree, so that its agent disturbs neither the user's checkout nor other sessions.
import { createHash } from 'node:crypto';
import fs from 'node:fs';
import path from 'node:path';
import { GitWorktreeError } from '@/main/core/errors';
import { KeyedQueue } from '@/main/core/keyedWriteQueue';
import { makePrivateDir } from '@/main/core/privateFiles';
import { isSessionId } from '@/shared/types/session';
import { ask } from '../git/askGit';
import { runGitStrict } from '../git/runGit';
import { type BaseCommitOptions, findBaseCommit } from './baseCommit';
import { updateSharedExclude } from './excludeBlocks';
import { syncIgnoredPaths } from './ignoredLinks';
import { type IgnoredPaths, listIgnoredPaths } from './ignoredPaths';
import { removeWorktree } from './removeWorktree';
import { withRepoLock } from './repoLock';
import { containsFiles, worktreeExists } from './worktreeState';

/**
 * Filters and submodules may fetch large files. The timeouts also make sure that hanging commands end with the
 * application.
 */
const CHECKOUT_OPTIONS = { timeoutMs: 30 * 60_000 };
const SUBMODULE_OPTIONS = { timeoutMs: 5 * 60_000 };

export interface WorktreeServiceOptions extends BaseCommitOptions {
  /** Contains all worktrees. */
  worktreesRoot: string;
}

export interface TaskWorktree {
  /** The session's id. */
  taskId: string;
  repoPath: string;
  baseRef: string | undefined;
}

const nameOf = (repoPath: string): string => path.basename(path.resolve(repoPath)) || 'repo';

/**
 * Runs in each submodule that git could clone. Commits that weren't pushed come from the user's checkout. Without its
 * commit, a submodule has to stay empty, because the next commit in the worktree would record another version of it.
 */
const checkOutSubmodule = (checkout: string) => `
  git -c protocol.file.allow=always fetch --quiet '${checkout.replaceAll("'", `'\\''`)}'/"$displaypath/.git" $sha1
  git checkout --quiet --force --detach $sha1 || exec rm .git
  git submodule --quiet update --init --recursive || git submodule --quiet deinit --all --force`;

/** Adds the submodules that the user hasn't left out. If git can't get one of them, it checks out none by itself. */
async function addSubmodules(checkout: string, worktreePath: string): Promise<void> {
  const run = (...args: string[]) => runGitStrict(worktreePath, args, SUBMODULE_OPTIONS);
  const states = (await ask(checkout, 'submodule', 'status')) ?? '';
  // If the checkout has none at all, it was cloned without them, which is git's default and not a choice.
  const leftOut = (/^[^-]/m.test(states) && states.match(/(?<=^-\w+ ).+$/gm)) || [];
  const paths = ['.', ...leftOut.map((name) => `:(exclude,literal)${name}`)];
  await run('submodule', 'update', '--init', '--recursive', '--progress', '--', ...paths)
    .catch(() => run('submodule', 'foreach', checkOutSubmodule(checkout)))
    .catch(() => {});
}

export class WorktreeService {
  /** Ensures that creating, reusing and deleting one session's worktree run one after the other. */
  private readonly queue = new KeyedQueue();

  constructor(private readonly options: WorktreeServiceOptions) {}

  /**
   * This folder contains all worktrees of one repository and nothing else. If the user trusts the repository, this
   * folder is trusted too, so it must not be shared with another repository whose folder has the same name.
   */
  worktreeAnchorFor(repoPath: string): string {
    const mark = createHash('sha256').update(path.resolve(repoPath)).digest('hex').slice(0, 12);
    return path.join(this.options.worktreesRoot, `${nameOf(repoPath)}-${mark}`);
  }

  worktreePathFor(taskId: string, repoPath: string): string {
    return path.join(this.worktreeAnchorFor(repoPath), taskId);
  }

  /** Returns the existing worktree, or creates one at the base ref. */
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
    if (await containsFiles(worktreePath)) throw new GitWorktreeError(`Worktree already exists at ${worktreePath}`);
    await this.remove(repoPath, worktreePath);
    await makePrivateDir(path.dirname(worktreePath));
    const ignored = listIgnoredPaths(repoPath);
    try {
      await runGitStrict(repoPath, ['worktree', 'add', '--detach', worktreePath, commit], CHECKOUT_OPTIONS);
      if (fs.existsSync(path.join(worktreePath, '.gitmodules'))) {
        await addSubmodules((await ignored).checkout, worktreePath);
      }
      await this.syncLinks(repoPath, worktreePath, await ignored);
    } catch (error) {
      // A failing hook leaves a complete worktree behind.
      await this.remove(repoPath, worktreePath);
      throw error;
    }
  }

  /** Doesn't throw if the worktree no longer exists. */
  async deleteWorktree({ sessionId, repoPath }: { sessionId: string; repoPath: string }): Promise<void> {
    if (!repoPath || !isSessionId(sessionId)) return;
    const worktreePath = this.worktreePathFor(sessionId, repoPath);
    await this.queue.enqueue(worktreePath, async () => {
      await this.remove(repoPath, worktreePath);
      // Earlier versions created the worktree in these places.
      const { worktreesRoot } = this.options;
      const name = nameOf(repoPath);
      for (const olderPath of [path.join(worktreesRoot, name, sessionId), path.join(worktreesRoot, sessionId, name)]) {
        if (fs.existsSync(olderPath)) await this.remove(repoPath, olderPath);
      }
    });
  }

  private syncLinks(repoPath: string, worktreePath: string, ignored: IgnoredPaths): Promise<void> {
    return syncIgnoredPaths({ repoPath, worktreePath, worktreesRoot: this.options.worktreesRoot }, ignored);
  }

  private async remove(repoPath: string, worktreePath: string): Promise<void> {
    await removeWorktree({ repoPath, worktreePath, worktreesRoot: this.options.worktreesRoot });
    await updateSharedExclude(repoPath).catch(() => {});
  }
}

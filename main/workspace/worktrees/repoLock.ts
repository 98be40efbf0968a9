// Lock files in a repository's git directory, so that only one caller at a time creates a worktree or changes the
// exclude file, in this process and in others. The locks are best effort: after a timeout, a waiting caller continues
// without one.
import fs from 'node:fs';
import fsp from 'node:fs/promises';
import path from 'node:path';
import { setTimeout as delay } from 'node:timers/promises';
import { errorMessage } from '@/main/core/errors';
import { runGit } from '../git/runGit';

const LOCK_FILE_NAME = 'vexel-task-worktree-setup.lock';
const LOCK_STALE_MS = 10_000;
const LOCK_WAIT_MS = 30_000;
const LOCK_POLL_MS = 200;

interface LockTimes {
  /** The owner of a lock renews its file regularly. If a file is older than this, its owner has died. */
  staleMs: number;
  pollMs: number;
}

/** Ensures that only one worktree is created at a time. */
export async function withRepoLock<T>(repoPath: string, work: () => Promise<T>): Promise<T> {
  const lockPath = path.join(await lockDirFor(repoPath), LOCK_FILE_NAME);
  return withLock(lockPath, { staleMs: LOCK_STALE_MS, pollMs: LOCK_POLL_MS }, work);
}

export async function withLock<T>(lockPath: string, times: LockTimes, work: () => Promise<T>): Promise<T> {
  if (!(await acquireLockWithTimeout(lockPath, times))) return work();
  // If the application exits during the work, the next startup must not have to wait for the lock.
  const release = () => fs.rmSync(lockPath, { force: true });
  process.once('exit', release);
  const renewal = setInterval(() => {
    const now = new Date();
    fsp.utimes(lockPath, now, now).catch(() => {});
  }, times.staleMs / 5);
  try {
    return await work();
  } finally {
    clearInterval(renewal);
    process.off('exit', release);
    await fsp.rm(lockPath, { force: true }).catch(() => {});
  }
}

/** Returns true if this call created the file. */
async function acquireLockWithTimeout(lockPath: string, { staleMs, pollMs }: LockTimes): Promise<boolean> {
  for (let waited = 0; waited < LOCK_WAIT_MS; waited += pollMs) {
    await reclaimStaleLock(lockPath, staleMs);
    try {
      const lock = await fsp.open(lockPath, 'wx');
      // Only the file's age matters, so an empty file is enough if the disk is full. An error here would leave a lock
      // without an owner.
      await lock.writeFile(String(Date.now())).catch(() => {});
      await lock.close();
      return true;
    } catch (error) {
      if ((error as NodeJS.ErrnoException).code !== 'EEXIST') return false;
    }
    await delay(pollMs);
  }
  return false;
}

async function reclaimStaleLock(lockPath: string, staleMs: number): Promise<void> {
  const { mtimeMs } = await fsp.stat(lockPath).catch(() => ({ mtimeMs: NaN }));
  // Also covers a clock that was set back.
  if (Math.abs(Date.now() - mtimeMs) > staleMs) await fsp.rm(lockPath, { force: true }).catch(() => {});
}

/** Returns the git directory that all checkouts of the repository share. */
export async function lockDirFor(repoPath: string): Promise<string> {
  const fail = (reason: string) => new Error(`unable to resolve git common dir for ${repoPath}: ${reason}`);
  const { stdout, stderr, exitCode } = await runGit(repoPath, ['rev-parse', '--git-common-dir']).catch((error) => {
    throw fail(errorMessage(error));
  });
  const commonDir = stdout.trim();
  // The path is relative to the real location of the repository, which differs from `repoPath` if that is a link.
  if (exitCode === 0 && commonDir) return path.resolve(await fsp.realpath(repoPath), commonDir);
  throw fail(stderr.trim() || (exitCode === 0 ? 'git printed no path' : `git exited ${exitCode}`));
}

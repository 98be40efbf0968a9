// Lock files in a repository's own git directory: one at a time for everybody who works on that repository, in this
// process or another. They are best effort: who has waited long enough goes on without.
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
  /** Whoever holds a lock renews its file. One that is older than this belongs to a process that has died. */
  staleMs: number;
  pollMs: number;
}

/** One creation of a worktree at a time. */
export async function withRepoLock<T>(repoPath: string, work: () => Promise<T>): Promise<T> {
  const lockPath = path.join(await lockDirFor(repoPath), LOCK_FILE_NAME);
  return withLock(lockPath, { staleMs: LOCK_STALE_MS, pollMs: LOCK_POLL_MS }, work);
}

export async function withLock<T>(lockPath: string, times: LockTimes, work: () => Promise<T>): Promise<T> {
  if (!(await acquireLockWithTimeout(lockPath, times))) return work();
  // An application that ends in the middle leaves no lock for which the next start would wait.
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

/** True when this call has made the file. */
async function acquireLockWithTimeout(lockPath: string, { staleMs, pollMs }: LockTimes): Promise<boolean> {
  for (let waited = 0; waited < LOCK_WAIT_MS; waited += pollMs) {
    await reclaimStaleLock(lockPath, staleMs);
    try {
      const lock = await fsp.open(lockPath, 'wx');
      // Only its age is read. On a full disk an empty file does, and must not stay as a lock that nobody holds.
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
  // The clock may have been put back since.
  if (Math.abs(Date.now() - mtimeMs) > staleMs) await fsp.rm(lockPath, { force: true }).catch(() => {});
}

/** The git directory that all checkouts of the repository share. */
export async function lockDirFor(repoPath: string): Promise<string> {
  const fail = (reason: string) => new Error(`unable to resolve git common dir for ${repoPath}: ${reason}`);
  const { stdout, stderr, exitCode } = await runGit(repoPath, ['rev-parse', '--git-common-dir']).catch((error) => {
    throw fail(errorMessage(error));
  });
  const commonDir = stdout.trim();
  // Relative to where git finds itself, which is behind a link to the folder.
  if (exitCode === 0 && commonDir) return path.resolve(await fsp.realpath(repoPath), commonDir);
  throw fail(stderr.trim() || (exitCode === 0 ? 'git printed no path' : `git exited ${exitCode}`));
}

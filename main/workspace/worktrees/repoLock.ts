// Lock files in a repository's own git directory: one at a time for everybody who works on that repository, in this
// process or another. They are best effort: who has waited long enough goes on without.
import fs from 'node:fs';
import fsp from 'node:fs/promises';
import path from 'node:path';
import { setTimeout as delay } from 'node:timers/promises';
import { errorMessage } from '@/main/core/errors';
import { runGit } from '../git/runGit';

const LOCK_FILE_NAME = 'vexel-task-worktree-setup.lock';
/** A creation may fetch and check out for minutes. */
const LOCK_STALE_MS = 600_000;
const LOCK_WAIT_MS = 30_000;
const LOCK_POLL_MS = 200;

interface LockTimes {
  /** The file of a process that has died is taken away after this time. */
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
  try {
    return await work();
  } finally {
    process.off('exit', release);
    await fsp.rm(lockPath, { force: true }).catch(() => {});
  }
}

/**
 * When the locks were made that somebody has waited for in vain. Their process has died or is very slow, and the next
 * one need not wait as long for the same.
 */
const givenUp = new Map<string, number>();

/** True when this call has made the file. */
async function acquireLockWithTimeout(lockPath: string, { staleMs, pollMs }: LockTimes): Promise<boolean> {
  let madeAt = NaN;
  for (let waited = 0; waited < LOCK_WAIT_MS; waited += pollMs) {
    madeAt = await reclaimStaleLock(lockPath, staleMs);
    if (madeAt === givenUp.get(lockPath)) return false;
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
  givenUp.set(lockPath, madeAt);
  return false;
}

/** Gives the time at which a lock was made that still counts. */
async function reclaimStaleLock(lockPath: string, staleMs: number): Promise<number> {
  const { mtimeMs } = await fsp.stat(lockPath).catch(() => ({ mtimeMs: NaN }));
  if (!(Date.now() - mtimeMs > staleMs)) return mtimeMs;
  await fsp.rm(lockPath, { force: true }).catch(() => {});
  return NaN;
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

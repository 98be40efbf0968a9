// A folder on a network drive whose server is gone doesn't answer, and whoever looks into it waits until the server is
// back: the whole application when it does so synchronously or starts a program there, and otherwise one of the few
// threads that all file access shares. So a child process looks first, because that can be killed.
import { spawn } from 'node:child_process';
import { endWithApplication, endWithHelpers, OWN_GROUP } from './processGroup';

/** A disk that has to spin up, or a drive that is mounted on first use, takes a few seconds. */
const LOOK_TIMEOUT_MS = 15_000;
const MIN_MEMORY_MS = 1000;

/** The system may remember the folder itself. A name that nobody has asked for makes it ask the server. */
const LOOK = '[ -e "$1/.$$" ]';

const looks = new Map<string, Promise<boolean>>();

/** Also true for a folder that doesn't exist: the system has said so. */
export function doesAnswer(folder: string): Promise<boolean> {
  // Windows gives up by itself after a while.
  if (process.platform === 'win32') return Promise.resolve(true);
  const known = looks.get(folder);
  if (known) return known;
  const startedAt = performance.now();
  const answer = look(folder).finally(() => {
    // The longer it took, the longer others are spared the same wait.
    const memoryMs = Math.max(MIN_MEMORY_MS, performance.now() - startedAt);
    setTimeout(() => looks.delete(folder), memoryMs).unref();
  });
  looks.set(folder, answer);
  return answer;
}

/** Call this before looking into a folder that the user has chosen. */
export async function requireAnswer(folder: string): Promise<void> {
  if (await doesAnswer(folder)) return;
  throw new Error(`${folder} does not answer. Check the connection to its drive, then try again.`);
}

function look(folder: string): Promise<boolean> {
  return new Promise((resolve) => {
    const child = spawn('/bin/sh', ['-c', LOOK, 'sh', folder], { cwd: '/', stdio: 'ignore', ...OWN_GROUP });
    endWithApplication(child);
    const timer = setTimeout(() => {
      endWithHelpers(child, 'SIGKILL');
      resolve(false);
    }, LOOK_TIMEOUT_MS);
    const finish = () => {
      clearTimeout(timer);
      resolve(true);
    };
    child.on('exit', finish);
    // Nothing is known against the folder.
    child.on('error', finish);
  });
}

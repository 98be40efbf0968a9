// A folder on a network drive whose server is gone doesn't answer, and whoever looks into it waits until the server is
// back: the whole application when it does so synchronously or starts a program there, and otherwise one of the few
// threads that all file access shares. So a helper process looks first, where nobody else has to wait.
import { type ChildProcess, spawn } from 'node:child_process';
import fs from 'node:fs/promises';
import type { Socket } from 'node:net';
import { createInterface } from 'node:readline';
import { workspaceRelativePath } from '@/shared/utils/workspacePath';
import { endWithApplication, OWN_GROUP } from './processGroup';
import { settledWithin } from './withDeadline';

/** A disk that has to spin up, or a drive that is mounted on first use, takes a few seconds. */
const LOOK_TIMEOUT_MS = 15_000;

/**
 * Reads a folder and a number, and prints the number when the folder has answered. The system may remember the folder
 * itself, so the helper asks for a name in it that nobody has asked for. A worktree must wait for its repository, which
 * its `.git` file names: git reads there, and the worktree is full of links to it.
 */
const HELPER_SCRIPT = `while IFS= read -r folder && read -r id; do
  {
    [ -e "$folder/.$$.$id" ]
    [ -f "$folder/.git" ] && read -r _ repository < "$folder/.git" && [ -e "$repository/.$$.$id" ]
    echo "$id"
  } &
done`;

interface Look {
  startedAt: number;
  answered: Promise<void>;
}

/** Those without an answer so far, by their folders. */
const looks = new Map<string, Look>();
const onAnswer = new Map<string, () => void>();
let lastId = 0;
let helper: ChildProcess | undefined;

/** Fails when the folder doesn't answer. Call it before looking into a folder that the user has chosen. */
export async function requireAnswer(folder: string): Promise<void> {
  // Windows gives up by itself after a while, and the helper reads lines.
  if (process.platform === 'win32' || folder.includes('\n')) return;
  const { startedAt, answered } = looks.get(folder) ?? startLook(folder);
  await settledWithin(startedAt + LOOK_TIMEOUT_MS - performance.now(), answered);
  if (looks.has(folder))
    throw new Error(`${folder} does not answer. Check the connection to its drive, then try again.`);
}

/** The same for a file. Those in the working directory share one look. */
export const requireFileAnswer = (file: string, cwd = ''): Promise<void> =>
  requireAnswer(workspaceRelativePath(cwd, file) === null ? file : cwd);

export const folderExists = (folder: string): Promise<boolean> =>
  requireAnswer(folder)
    .then(() => fs.access(folder))
    .then(
      () => true,
      () => false,
    );

/** The drives mounted below this folder that don't answer. Whoever goes through the whole tree has to leave them out. */
export async function silentDrivesIn(folder: string): Promise<string[]> {
  // Linux lists them here. It writes a space as "\\040".
  const mounts = await fs.readFile('/proc/self/mounts', 'utf8').catch(() => '');
  const drives = mounts
    .split('\n')
    .map((line) =>
      (line.split(' ')[1] ?? '').replace(/\\(\d{3})/g, (_code, octal) => String.fromCharCode(parseInt(octal, 8))),
    )
    .filter((drive) => workspaceRelativePath(folder, drive));
  const doAnswer = await Promise.all(drives.map(folderExists));
  return drives.filter((_drive, index) => !doAnswer[index]);
}

function startLook(folder: string): Look {
  const id = String(++lastId);
  const answered = new Promise<void>((resolve) => onAnswer.set(id, resolve)).then(() => void looks.delete(folder));
  const look = { startedAt: performance.now(), answered };
  looks.set(folder, look);
  helper ??= startHelper();
  helper.stdin?.write(`${folder}\n${id}\n`);
  return look;
}

function startHelper(): ChildProcess {
  const child = spawn('/bin/sh', ['-c', HELPER_SCRIPT], { cwd: '/', stdio: ['pipe', 'pipe', 'ignore'], ...OWN_GROUP });
  endWithApplication(child);
  const answer = (id: string) => {
    onAnswer.get(id)?.();
    onAnswer.delete(id);
  };
  const end = () => {
    if (helper === child) helper = undefined;
    // Nothing is known against these folders.
    for (const id of [...onAnswer.keys()]) answer(id);
  };
  child.on('error', end);
  child.on('exit', end);
  child.stdin?.on('error', () => {});
  if (child.stdout) createInterface(child.stdout).on('line', answer);
  child.unref();
  (child.stdout as Socket | null)?.unref();
  return child;
}

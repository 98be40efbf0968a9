// A folder on a network drive whose server is gone doesn't answer, and whoever looks into it waits until the server is
// back: the whole application when it does so synchronously or starts a program there, and otherwise one of the few
// threads that all file access shares. So a helper process looks first, where nobody else has to wait.
import { type ChildProcess, spawn } from 'node:child_process';
import fs from 'node:fs/promises';
import type { Socket } from 'node:net';
import path from 'node:path';
import { createInterface } from 'node:readline';
import { workspaceRelativePath } from '@/shared/utils/workspacePath';
import { endWithApplication, endWithHelpers, OWN_GROUP } from './processGroup';
import { settledWithin } from './withDeadline';

/** A disk that has to spin up, or a drive that is mounted on first use, takes a few seconds. */
const LOOK_TIMEOUT_MS = 15_000;
/**
 * A look stays with the drive that it began with, even after another one has been mounted in its place. So those that
 * are still without an answer after this time begin anew.
 */
const RENEWAL_MS = 60_000;
/** For a folder that has not answered in time before, and for a look at many links at once. */
const SHORT_LOOK_MS = 1000;

/**
 * Reads a folder and a number, and prints the number when the folder has answered. The system may remember the folder
 * itself, so the helper asks for a name in it that nobody has asked for. A worktree must wait for its repository, which
 * its `.git` file names: git reads there, and the worktree is full of links to it. When the path ends in "/*", the helper
 * follows every link in that folder.
 */
const HELPER_SCRIPT = `while IFS= read -r folder && read -r id; do
  {
    [ -e "$folder/.$$.$id" ]
    case $folder in */\\*) for entry in "\${folder%?}"* "\${folder%?}".*; do [ -e "$entry" ]; done ;; esac
    [ -f "$folder/.git" ] && read -r _ repository < "$folder/.git" && [ -e "$repository/.$$.$id" ]
    echo "$id"
  } &
done`;

interface Look {
  id: string;
  startedAt: number;
  answered: Promise<void>;
}

/** Those without an answer so far, by their folders. */
const looks = new Map<string, Look>();
const onAnswer = new Map<string, () => void>();
let lastId = 0;
let helper: ChildProcess | undefined;
let renewedAt = 0;

/** Fails when the folder doesn't answer. Call it before looking into a folder that the user has chosen. */
export async function requireAnswer(folder: string, timeoutMs = LOOK_TIMEOUT_MS): Promise<void> {
  // Windows gives up by itself after a while, and the helper reads lines.
  if (process.platform === 'win32' || folder.includes('\n')) return;
  const { startedAt, answered } = looks.get(folder) ?? startLook(folder);
  const age = performance.now() - startedAt;
  if (age > RENEWAL_MS) renewLooks();
  await settledWithin(Math.max(timeoutMs - age, SHORT_LOOK_MS), answered);
  if (looks.has(folder))
    throw new Error(`${folder} does not answer. Check the connection to its drive, then try again.`);
}

/** The same for a file. While the working directory doesn't answer, the files in it share one look. */
export async function requireFileAnswer(file: string, cwd = ''): Promise<void> {
  if (workspaceRelativePath(cwd, file)) await requireAnswer(cwd);
  // A link or another drive may lie between them.
  await requireAnswer(file);
}

/** Those of the links in a folder that lead to a drive which doesn't answer. */
export async function silentLinksIn(folder: string, names: string[]): Promise<string[]> {
  if (names.length === 0) return [];
  const areSilent = (file: string, timeoutMs?: number) =>
    requireAnswer(file, timeoutMs).then(
      () => false,
      () => true,
    );
  // There may be thousands, so a single look follows them all. Only when it gets stuck is each one looked at.
  if (!(await areSilent(path.join(folder, '*'), SHORT_LOOK_MS))) return [];
  const silent = await Promise.all(names.map((name) => areSilent(path.join(folder, name))));
  return names.filter((_name, index) => silent[index]);
}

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
  const look = { id, startedAt: performance.now(), answered };
  looks.set(folder, look);
  ask(folder, look);
  return look;
}

function ask(folder: string, { id }: Look): void {
  helper ??= startHelper();
  helper.stdin?.write(`${folder}\n${id}\n`);
}

function renewLooks(): void {
  if (performance.now() - renewedAt < RENEWAL_MS) return;
  renewedAt = performance.now();
  const stuck = helper;
  helper = undefined;
  if (stuck) endWithHelpers(stuck, 'SIGKILL');
  for (const [folder, look] of looks) ask(folder, look);
}

function startHelper(): ChildProcess {
  const child = spawn('/bin/sh', ['-c', HELPER_SCRIPT], { cwd: '/', stdio: ['pipe', 'pipe', 'ignore'], ...OWN_GROUP });
  endWithApplication(child);
  const answer = (id: string) => {
    onAnswer.get(id)?.();
    onAnswer.delete(id);
  };
  const end = () => {
    if (helper !== child) return;
    helper = undefined;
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

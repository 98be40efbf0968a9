// A folder on a network drive doesn't respond while the server is gone, and accessing it blocks until the server is
// back. Synchronous access, or starting a program there, blocks the whole application. Asynchronous access blocks one
// of the few threads that do all file work. So a helper process checks the folder first.
import { type ChildProcess, spawn } from 'node:child_process';
import fs from 'node:fs/promises';
import type { Socket } from 'node:net';
import path from 'node:path';
import { createInterface } from 'node:readline';
import { workspaceRelativePath } from '@/shared/utils/workspacePath';
import { endWithApplication, signalProcessGroup, OWN_GROUP } from './processGroup';
import { settledWithin } from './withDeadline';

/** A disk that has to spin up, or a drive that is mounted on first use, takes a few seconds. */
const CHECK_TIMEOUT_MS = 15_000;
/**
 * A check keeps waiting for the drive on which it started, even if another drive has been mounted in its place. So
 * checks without an answer are restarted after this time.
 */
const RESTART_AFTER_MS = 60_000;
/** For a folder that has already exceeded its timeout, and for a check of many links at once. */
const SHORT_CHECK_MS = 1000;

/**
 * Reads a folder and a number, and prints the number when the folder has responded. The system may have cached the
 * folder itself, so the helper checks for a name in it that was never requested before. For a worktree, it also checks
 * the repository that the `.git` file names: git reads there, and the worktree contains many links to it. If the path
 * ends in "/*", the helper follows every link in that folder.
 */
const HELPER_SCRIPT = `while IFS= read -r folder && read -r id; do
  {
    [ -e "$folder/.$$.$id" ]
    case $folder in */\\*) for entry in "\${folder%?}"* "\${folder%?}".*; do [ -e "$entry" ]; done ;; esac
    [ -f "$folder/.git" ] && read -r _ repository < "$folder/.git" && [ -e "$repository/.$$.$id" ]
    echo "$id"
  } &
done`;

interface FolderCheck {
  id: string;
  startedAt: number;
  answered: Promise<void>;
}

/** The checks that are still waiting for an answer, keyed by folder. */
const checks = new Map<string, FolderCheck>();
const onAnswer = new Map<string, () => void>();
let lastId = 0;
let helper: ChildProcess | undefined;
let restartedAt = 0;

/** Throws if the folder doesn't respond. Call this before accessing a folder that the user has chosen. */
export async function requireResponsive(folder: string, timeoutMs = CHECK_TIMEOUT_MS): Promise<void> {
  // Windows gives up by itself after a while. The helper reads lines, so it can't check a name with a line break.
  if (process.platform === 'win32' || folder.includes('\n')) return;
  const { startedAt, answered } = checks.get(folder) ?? startCheck(folder);
  const age = performance.now() - startedAt;
  if (age > RESTART_AFTER_MS) restartChecks();
  await settledWithin(Math.max(timeoutMs - age, SHORT_CHECK_MS), answered);
  if (checks.has(folder))
    throw new Error(`${folder} isn't responding. Check that its drive is connected, then try again.`);
}

/**
 * Like `requireResponsive`, for a file. While the working directory doesn't respond, all files in it share one check.
 */
export async function requireResponsiveFile(file: string, cwd = ''): Promise<void> {
  if (workspaceRelativePath(cwd, file)) await requireResponsive(cwd);
  // Between the working directory and the file, there may be a link or another drive.
  await requireResponsive(file);
}

/** Returns the links in a folder that lead to a drive which doesn't respond. */
export async function unresponsiveLinksIn(folder: string, names: string[]): Promise<string[]> {
  if (names.length === 0) return [];
  const doesNotRespond = (file: string, timeoutMs?: number) =>
    requireResponsive(file, timeoutMs).then(
      () => false,
      () => true,
    );
  // There may be thousands of links, so a single check follows them all. Each one is checked only if that gets stuck.
  if (!(await doesNotRespond(path.join(folder, '*'), SHORT_CHECK_MS))) return [];
  const unresponsive = await Promise.all(names.map((name) => doesNotRespond(path.join(folder, name))));
  return names.filter((_name, index) => unresponsive[index]);
}

export const folderExists = (folder: string): Promise<boolean> =>
  requireResponsive(folder)
    .then(() => fs.access(folder))
    .then(
      () => true,
      () => false,
    );

/** Returns the drives mounted below this folder that don't respond. Code that walks the whole tree must skip them. */
export async function unresponsiveDrivesIn(folder: string): Promise<string[]> {
  // Linux lists the mounted drives here, with "\040" for each space.
  const mounts = await fs.readFile('/proc/self/mounts', 'utf8').catch(() => '');
  const drives = mounts
    .split('\n')
    .map((line) =>
      (line.split(' ')[1] ?? '').replace(/\\(\d{3})/g, (_code, octal) => String.fromCharCode(parseInt(octal, 8))),
    )
    .filter((drive) => workspaceRelativePath(folder, drive));
  const areResponsive = await Promise.all(drives.map(folderExists));
  return drives.filter((_drive, index) => !areResponsive[index]);
}

function startCheck(folder: string): FolderCheck {
  const id = String(++lastId);
  const answered = new Promise<void>((resolve) => onAnswer.set(id, resolve)).then(() => void checks.delete(folder));
  const check = { id, startedAt: performance.now(), answered };
  checks.set(folder, check);
  ask(folder, check);
  return check;
}

function ask(folder: string, { id }: FolderCheck): void {
  helper ??= startHelper();
  helper.stdin?.write(`${folder}\n${id}\n`);
}

function restartChecks(): void {
  if (performance.now() - restartedAt < RESTART_AFTER_MS) return;
  restartedAt = performance.now();
  const stuck = helper;
  helper = undefined;
  if (stuck) signalProcessGroup(stuck, 'SIGKILL');
  for (const [folder, check] of checks) ask(folder, check);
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
    // If the helper itself ends, nothing is known about the folders, so treat them as responding.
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

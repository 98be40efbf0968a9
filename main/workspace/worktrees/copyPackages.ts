// Gives a worktree its own installed packages. Through a link to the user's, the agent's tests would run the project's
// code in the user's checkout, and `npm ci` would delete what the user has installed.
import { execFile } from 'node:child_process';
import fsp from 'node:fs/promises';
import path from 'node:path';
import { promisify } from 'node:util';
import { removeFolder } from '@/main/core/removeFolder';
import { workspaceRelativePath } from '@/shared/utils/workspacePath';

/** The error messages are in English, because `addHardLinks` reads them. */
const run = (program: string, ...args: string[]) =>
  promisify(execFile)(program, args, { env: { ...process.env, LC_ALL: 'C.UTF-8', LANGUAGE: '' } });

const isPythonEnvironment = (folder: string): Promise<boolean> =>
  fsp.lstat(path.join(folder, 'bin/python')).then(
    () => true,
    () => false,
  );

/** Folders with these names may be empty, because the packages are in a container. */
export const containsPackages = async (folder: string): Promise<boolean> =>
  ['node_modules', '.venv'].includes(path.basename(folder)) || isPythonEnvironment(folder);

/**
 * The files in the copy are hard links, so they need hardly any time or space. Returns false where such links aren't
 * possible, for example on another disk. A folder that exists already stays as it is.
 */
export async function copyPackages(checkout: string, worktreePath: string, entry: string): Promise<boolean> {
  const [source, copy] = [path.join(checkout, entry), path.join(worktreePath, entry)];
  const stats = await fsp.lstat(copy).catch(() => undefined);
  if (stats) return stats.isDirectory();
  const unfinished = `${copy}.vexel-unfinished`;
  try {
    await removeFolder(unfinished);
    await fsp.mkdir(unfinished, { recursive: true });
    await addHardLinks(source, unfinished);
    await separateTop(checkout, source, unfinished);
    await separateChanging(unfinished);
    if (await isPythonEnvironment(source)) await changePaths(unfinished, checkout, worktreePath);
    await fsp.rename(unfinished, copy);
    return true;
  } catch {
    await removeFolder(unfinished);
    return false;
  }
}

/** Other folders with a dot are caches of tools. They describe the code of one checkout. */
const CACHE = /^\.(?!(bin|bun|deno|pnpm|prisma|store)$)/;

/** Electron's sandbox only works if it belongs to root, so other users can't make hard links to it. */
const REFUSED_SANDBOX = /^cp: cannot create hard link '(.+)' to '(.+\/chrome-sandbox)'.*\n$/;

async function addHardLinks(source: string, copy: string): Promise<void> {
  const names = (await fsp.readdir(source)).filter((name) => !CACHE.test(name));
  if (names.length === 0) return;
  const files = names.map((name) => path.join(source, name));
  await run('cp', '-al', ...files, copy).catch(async (error: { stderr: string }) => {
    const [, link, sandbox] = REFUSED_SANDBOX.exec(error.stderr) ?? [];
    if (!link || !sandbox) throw error;
    await fsp.symlink(sandbox, link);
  });
}

/** Package managers replace the files of packages, but change their own records, which are at the top. */
async function separateTop(checkout: string, source: string, copy: string): Promise<void> {
  for (const entry of await fsp.readdir(source, { withFileTypes: true })) {
    const [from, to] = [path.join(source, entry.name), path.join(copy, entry.name)];
    if (entry.isFile()) {
      await fsp.rm(to, { force: true });
      await fsp.copyFile(from, to);
    } else if (entry.isSymbolicLink()) {
      // A relative link to the project's own code leads to the worktree's. One to another project would lead nowhere.
      const target = path.resolve(source, await fsp.readlink(from));
      if (workspaceRelativePath(checkout, target) !== null) continue;
      await fsp.rm(to, { force: true });
      await fsp.symlink(target, to);
    } else if (entry.name.startsWith('@')) {
      await separateTop(checkout, from, to);
    }
  }
}

/**
 * Some installers write into compiled modules, which would crash the user's running program. Some Python servers keep
 * their database beside their code, and SQLite loses data if a database has two paths.
 */
async function separateChanging(copy: string): Promise<void> {
  const names = ['(', '-path', '*/build/*.node', '-o', '-name', '*.db*', '-o', '-name', '*.sqlite*', ')'];
  const separate = ['sh', '-c', 'cp -p "$0" "$1" && mv "$1" "$0"', '{}', `${copy}~`, ';'];
  await run('find', copy, '-type', 'f', ...names, '-exec', ...separate);
}

/** A Python environment's scripts contain its path, and if the project itself is installed, its path is there too. */
async function changePaths(environment: string, from: string, to: string): Promise<void> {
  const folders = ['bin', 'lib'].map((name) => path.join(environment, name));
  // The files beside the packages, and the one that says where a package came from. Folders that are links stay as they
  // are, because other projects may use them.
  const places = ['-type', 'f', '(', '-name', 'direct_url.json', '-o', '!', '-path', '*/site-packages/*/*', ')'];
  // "pre-commit install" writes its own path into git's hooks, which the user shares and keeps after the session.
  const search = ['!', '-name', 'pre-commit', '-exec', 'grep', '-lIFZ', '-e', from, '{}', '+'];
  // The search fails if one of the folders is missing, or if no file contains the path.
  const found = await run('find', ...folders, '-maxdepth', '4', ...places, ...search).catch(
    (error: { stdout: string }) => error,
  );
  // Another project's path may begin with the same letters.
  const pattern = new RegExp(`${from.replace(/[^\w/]/g, '\\$&')}(?=[/'"\n]|$)`, 'g');
  for (const file of found.stdout.split('\0').filter(Boolean)) {
    const [text, { mode }] = [await fsp.readFile(file, 'utf8'), await fsp.stat(file)];
    const changed = text.replace(pattern, () => to);
    // The file is a hard link to the user's, so it has to be replaced.
    await fsp.rm(file);
    await fsp.writeFile(file, changed, { mode });
  }
}

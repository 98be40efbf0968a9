// A new worktree contains only tracked files. This adds what git ignores in the user's checkout, so that the agent
// doesn't have to write or install it again. Installed packages are copied, settings and data become links, and what is
// made from the project's code is left out.
import fs from 'node:fs';
import fsp from 'node:fs/promises';
import path from 'node:path';
import { inBatches } from '@/main/core/inBatches';
import { readRegularFile } from '@/main/core/openFile';
import { workspaceRelativePath } from '@/shared/utils/workspacePath';
import { ask } from '../git/askGit';
import { containsPackages, copyPackages } from './copyPackages';
import { writeManagedExclude } from './excludeBlocks';
import { findIgnoreRules, type IgnoredPaths } from './ignoredPaths';
import { isShared } from './sharedPaths';

interface LinkedWorktree {
  repoPath: string;
  worktreePath: string;
  worktreesRoot: string;
}

export async function syncIgnoredPaths(
  { repoPath, worktreePath, worktreesRoot }: LinkedWorktree,
  { checkout, paths }: IgnoredPaths,
): Promise<void> {
  if (paths.length === 0) return;
  const roots = [await fsp.realpath(worktreesRoot), worktreesRoot];
  const placed = await select(paths, ({ entry }) => hasOwnParents(worktreePath, entry));
  const files = placed.filter(({ isFolder }) => !isFolder).map(({ entry }) => entry);
  // Git counts a link to a folder as a file. It stays a link, because other projects may use the same packages.
  const folders = placed.filter(({ isFolder }) => isFolder).map(({ entry }) => entry);
  const packages = await select(folders, (entry) => containsPackages(path.join(checkout, entry)));

  // The worktree's branch may have other rules than the user's. A rule such as "node_modules/*" matches only what the
  // folder contains, so ask about a file in it. Ask before there are any links, because git doesn't follow them.
  const contentOf = (entry: string) => `${entry}/a`;
  const ignoredFiles = await findIgnoreRules(worktreePath, files);
  const ignoredPackages = await findIgnoreRules(worktreePath, packages.map(contentOf));

  const linked = await select(placed, async ({ entry, isFolder }) => {
    const source = path.join(checkout, entry);
    if (packages.includes(entry)) {
      // Git would list a copy that no rule hides. Some packages ignore themselves.
      const isHidden = ignoredPackages.has(contentOf(entry)) || fs.existsSync(path.join(source, '.gitignore'));
      if (isHidden && (await copyPackages(checkout, worktreePath, entry))) return false;
    } else {
      // Git would list a link that no rule hides, and a new rule would also hide the user's own file on that branch.
      if (!isFolder && !ignoredFiles.has(entry)) return false;
      if (!(await isShared(checkout, entry))) return false;
    }
    return addLink(path.join(worktreePath, entry), source, roots);
  });
  const linkedFolders = linked.filter(({ isFolder }) => isFolder);
  await writeManagedExclude(repoPath, worktreePath, linkedFolders);
}

/** A few at a time, because a rule such as "*.pyc" can match thousands of files. */
async function select<T>(items: T[], test: (item: T) => Promise<boolean>): Promise<T[]> {
  const results = await inBatches(32, items, test);
  return items.filter((_item, index) => results[index]);
}

/** On another branch, a parent may be a file, or a link that leads out of the worktree. */
async function hasOwnParents(worktreePath: string, entry: string): Promise<boolean> {
  let folder = worktreePath;
  for (const name of entry.split('/').slice(0, -1)) {
    folder = path.join(folder, name);
    const stats = await fsp.lstat(folder).catch(() => undefined);
    if (!stats) return true;
    if (!stats.isDirectory()) return false;
  }
  return true;
}

/** Returns true if the worktree has the link afterwards. Anything else at this path stays. */
async function addLink(link: string, target: string, roots: string[]): Promise<boolean> {
  const source = await fsp.realpath(target).catch(() => target);
  // The folder of all worktrees may be in the checkout. A worktree with a link to it would contain itself.
  if (roots.some((root) => workspaceRelativePath(source, root) !== null)) return false;
  if (await isBroken(link, roots)) await fsp.rm(link).catch(() => {});
  await fsp.mkdir(path.dirname(link), { recursive: true });
  // A link to a program elsewhere stays a link, because the program may look for its libraries beside itself.
  const isOwnProgram = source === target && (await isProgram(source));
  const copy = () => fsp.cp(source, link, { force: false, preserveTimestamps: true });
  await (isOwnProgram ? copy() : fsp.symlink(source, link)).catch(() => {});
  return (await readLink(link)) === source;
}

/** Some compilers write into an existing program. Through a link, that would change the user's, or fail while it runs. */
async function isProgram(file: string): Promise<boolean> {
  const isExecutable = fsp.access(file, fs.constants.X_OK);
  const start = await isExecutable.then(() => readRegularFile(file, 4)).catch(() => undefined);
  return start?.toString('latin1') === '\x7fELF';
}

/** Also true for a link that leads through another worktree. */
async function isBroken(link: string, roots: string[]): Promise<boolean> {
  const target = await readLink(link);
  if (target === undefined) return false;
  const isManaged = roots.some((root) => target.startsWith(root + path.sep));
  const isDangling = !(await fsp.stat(link).catch(() => undefined));
  // If the branch itself contains the link, replacing it would count as a change.
  return (isManaged || isDangling) && !(await ask(path.dirname(link), 'ls-files', '--', path.basename(link)));
}

/** Returns undefined if the file is not a link. */
const readLink = (file: string): Promise<string | undefined> => fsp.readlink(file).catch(() => undefined);

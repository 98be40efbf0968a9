// A new worktree contains only tracked files. This adds links to ignored ones in the user's checkout, such as local
// settings, and a copy of installed packages, so that the agent doesn't have to write or install them again.
import fsp from 'node:fs/promises';
import path from 'node:path';
import { inBatches } from '@/main/core/inBatches';
import { workspaceRelativePath } from '@/shared/utils/workspacePath';
import { ask } from '../git/askGit';
import { copyPackages } from './copyPackages';
import { writeManagedExclude } from './excludeBlocks';
import { findIgnoreRules, type IgnoredPath, type IgnoredPaths } from './ignoredPaths';
import { isShared } from './sharedPaths';

/** A rule such as "*.pyc" can match thousands of files. */
const MAX_CONCURRENT_LINKS = 32;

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
  const root = await fsp.realpath(worktreesRoot);
  const hasPlace = await inBatches(MAX_CONCURRENT_LINKS, paths, ({ entry }) => hasOwnParents(worktreePath, entry));
  const placed = paths.filter((_path, index) => hasPlace[index]);
  const files = placed.filter(({ isFolder }) => !isFolder).map(({ entry }) => entry);
  const ignoredFiles = await findIgnoreRules(worktreePath, files);
  const packages = placed.filter(({ entry, isFolder }) => isFolder && path.basename(entry) === 'node_modules');
  // This is a separate question, because git gives up at a folder that is a link by now.
  const ignoredPackages = await findIgnoreRules(
    worktreePath,
    packages.map(({ entry }) => `${entry}/`),
  );
  const link = async ({ entry, isFolder }: IgnoredPath): Promise<boolean> => {
    if (!(await isShared(checkout, entry))) return false;
    // Link a file only if the worktree's branch ignores it too. Otherwise git would report the link as a change, and a
    // rule that hides the link would also hide the user's own file on that branch.
    if (!isFolder && !ignoredFiles.has(entry)) return false;
    const source = await fsp.realpath(path.join(checkout, entry)).catch(() => path.join(checkout, entry));
    // The folder of all worktrees may be in the checkout. A worktree with a link to it would contain itself.
    if (workspaceRelativePath(source, root) !== null) return false;
    // Copy packages only if the worktree's branch ignores them too. Then no other rule is needed to hide them.
    const isIgnored = ignoredPackages.has(`${entry}/`);
    if (isIgnored && (await copyPackages(checkout, source, path.join(worktreePath, entry)))) return false;
    return linkEntry(worktreePath, entry, source, [root, worktreesRoot]);
  };
  const isLinked = await inBatches(MAX_CONCURRENT_LINKS, placed, link);
  await writeManagedExclude(
    repoPath,
    worktreePath,
    placed.filter(({ isFolder }, index) => isFolder && isLinked[index]),
  );
}

/** Returns true if the worktree has the link afterwards. */
async function linkEntry(worktreePath: string, entry: string, source: string, roots: string[]): Promise<boolean> {
  const link = path.join(worktreePath, entry);
  const state = await healOrKeepLink(link, source, roots);
  if (state === 'healed') return true;
  if (state === 'skip') return (await readLink(link)) === source;
  await fsp.mkdir(path.dirname(link), { recursive: true });
  return fsp.symlink(source, link).then(
    () => true,
    () => false,
  );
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

/** Repairs a link that is broken or leads through another worktree. Anything else at this path stays. */
async function healOrKeepLink(link: string, source: string, roots: string[]): Promise<'missing' | 'healed' | 'skip'> {
  if (!(await fsp.lstat(link).catch(() => undefined))) return 'missing';
  const target = await readLink(link);
  if (target === undefined) return 'skip';
  const isManaged = roots.some((root) => target.startsWith(root + path.sep));
  const isDangling = !(await fsp.stat(link).catch(() => undefined));
  if (!isManaged && !isDangling) return 'skip';
  // If the branch itself contains the link, repairing it would count as a change.
  if (await ask(path.dirname(link), 'ls-files', '--', path.basename(link))) return 'skip';
  const temporary = `${link}.vexel-heal-tmp`;
  try {
    await fsp.rm(temporary, { force: true });
    await fsp.symlink(source, temporary);
    await fsp.rename(temporary, link);
    return 'healed';
  } catch {
    await fsp.rm(temporary, { force: true }).catch(() => {});
    return 'skip';
  }
}

/** Returns undefined if the file is not a link. */
const readLink = (file: string): Promise<string | undefined> => fsp.readlink(file).catch(() => undefined);

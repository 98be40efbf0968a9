// A new worktree holds what git tracks and nothing else. Links to all that the user's checkout has besides, such as
// dependencies, build output and local settings, save the agent from installing it again.
import fsp from 'node:fs/promises';
import path from 'node:path';
import { inBatches } from '@/main/core/inBatches';
import { workspaceRelativePath } from '@/shared/utils/workspacePath';
import { ask } from '../git/askGit';
import { writeManagedExclude } from './excludeBlocks';
import { findIgnoreRules, type IgnoredPath, type IgnoredPaths } from './ignoredPaths';

/** Never linked, nor anything below them. A build tool fails on links in its cache. */
const SYMLINK_BLACKLIST = ['.git', '.DS_Store', '.gitmodules', 'node_modules/.cache'];

/** A rule such as "*.pyc" can name thousands of files. */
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
  const link = async ({ entry, isFolder }: IgnoredPath): Promise<boolean> => {
    if (SYMLINK_BLACKLIST.some((name) => entry === name || entry.startsWith(`${name}/`))) return false;
    // On a branch with other rules the link would count as a change. No rule could hide it there without hiding the
    // user's own file, too.
    if (!isFolder && !ignoredFiles.has(entry)) return false;
    const source = await fsp.realpath(path.join(checkout, entry)).catch(() => path.join(checkout, entry));
    // A worktree with a link to itself would have no end.
    if (workspaceRelativePath(source, root) !== null) return false;
    return linkEntry(worktreePath, entry, source, [root, worktreesRoot]);
  };
  const isLinked = await inBatches(MAX_CONCURRENT_LINKS, placed, link);
  await writeManagedExclude(
    repoPath,
    worktreePath,
    placed.filter(({ isFolder }, index) => isFolder && isLinked[index]),
  );
}

/** True when the worktree has the link afterwards. */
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

/** On another branch a parent may be a file, or a link that leads out of the worktree. */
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

/** Puts right a link that leads nowhere or through another worktree. All else that stands there stays. */
async function healOrKeepLink(link: string, source: string, roots: string[]): Promise<'missing' | 'healed' | 'skip'> {
  if (!(await fsp.lstat(link).catch(() => undefined))) return 'missing';
  const target = await readLink(link);
  if (target === undefined) return 'skip';
  const isManaged = roots.some((root) => target.startsWith(root + path.sep));
  const isDangling = !(await fsp.stat(link).catch(() => undefined));
  if (!isManaged && !isDangling) return 'skip';
  // One that the branch itself contains would count as a change.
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

/** Undefined for what is no link. */
const readLink = (file: string): Promise<string | undefined> => fsp.readlink(file).catch(() => undefined);

// What would be lost with a worktree.
import fs from 'node:fs/promises';
import { isEnoent } from '@/main/core/errors';
import type { WorktreeDirt } from '@/shared/types/git';
import { ask } from '../git/askGit';
import { parsePorcelain } from '../git/gitOutput';
import type { GitService } from '../git/gitService';

/** Null for nothing. What git cannot tell counts as a loss: after its repository has moved, it cannot read a worktree. */
export async function inspectWorktree(
  gitService: Pick<GitService, 'unpushedInfo'>,
  cwd: string,
): Promise<Omit<WorktreeDirt, 'sessionId'> | null> {
  if (await isGone(cwd)) return null;
  const [folder, status, { ahead: unpushedCommits, hasUpstream }] = await Promise.all([
    ask(cwd, 'rev-parse', '--show-prefix'),
    ask(cwd, 'status', '--porcelain=v1', '-z', '--untracked-files=all'),
    gitService.unpushedInfo(cwd),
  ]);
  // Otherwise it has lost its own git folder, and git speaks of a repository around it.
  const isReadable = folder === '\n' && status !== null;
  if (!isReadable) return { dirtyFiles: 0, unpushedCommits: 0, hasUpstream: false };
  const dirtyFiles = parsePorcelain(status, '').length;
  return dirtyFiles || unpushedCommits || !hasUpstream ? { dirtyFiles, unpushedCommits, hasUpstream } : null;
}

const isGone = (folder: string): Promise<boolean> => fs.access(folder).then(() => false, isEnoent);

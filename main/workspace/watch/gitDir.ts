// Where a folder's repository keeps its branches, read from the files that git itself reads.
import fs from 'node:fs';
import path from 'node:path';

export interface GitDir {
  /** HEAD and what was fetched last. */
  gitDir: string;
  /** The branches, which all worktrees of a repository share. */
  refsDir: string;
}

/** Looks only at the folder itself: nothing for one inside a repository. */
export function resolveGitDir(cwd: string): GitDir | undefined {
  const dotGit = path.join(cwd, '.git');
  try {
    if (fs.statSync(dotGit).isDirectory()) return { gitDir: dotGit, refsDir: dotGit };
    const target = /^gitdir:\s*(.+)$/is.exec(fs.readFileSync(dotGit, 'utf8').trim())?.[1];
    const gitDir = target && path.resolve(cwd, target);
    return gitDir && fs.existsSync(gitDir) ? { gitDir, refsDir: commonDir(gitDir) } : undefined;
  } catch {
    return undefined;
  }
}

function commonDir(gitDir: string): string {
  try {
    const common = path.resolve(gitDir, fs.readFileSync(path.join(gitDir, 'commondir'), 'utf8').trim());
    return fs.statSync(common).isDirectory() ? common : gitDir;
  } catch {
    return gitDir;
  }
}

/** The full names of the branches that git has packed into one file, when it has. */
export function readPackedRefNames(refsDir: string): Set<string> | undefined {
  try {
    const lines = fs.readFileSync(path.join(refsDir, 'packed-refs'), 'utf8').split('\n');
    return new Set(lines.flatMap((line) => line.trim().split(/\s+/)[1] ?? []));
  } catch {
    return undefined;
  }
}

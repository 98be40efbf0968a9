// Read-only git queries. If git can't answer one, the result is null instead of an error.
import { readFile } from 'node:fs/promises';
import path from 'node:path';
import { type GitRunOptions, runGit } from './runGit';

/** A query takes no lock that the agent's own git may need, and git reads path names literally, not as patterns. */
export const QUERY = ['--no-optional-locks', '--literal-pathspecs'];

/** On a dead network drive, git hangs forever. Without a timeout, its callers would hang too. */
export const QUERY_OPTIONS: GitRunOptions = { timeoutMs: 120_000, isOffline: true, isQuery: true };

/** Returns what git prints, or null if it fails or can't run. */
export async function ask(cwd: string, ...args: string[]): Promise<string | null> {
  if (!cwd) return null;
  const result = await runGit(cwd, [...QUERY, ...args], QUERY_OPTIONS).catch(() => null);
  return result?.exitCode === 0 ? result.stdout : null;
}

/** Like `ask`, for an answer of one line. An empty line counts as no answer. */
export const askLine = async (cwd: string, ...args: string[]): Promise<string | null> =>
  (await ask(cwd, ...args))?.trim() || null;

/** Lists local or remote branches. The newest comes first, which decides between several ones with the same upstream. */
export const listRefs = (cwd: string, refs: string, format: string): Promise<string | null> =>
  ask(cwd, 'for-each-ref', refs, '--sort=-committerdate', `--format=${format}`);

/** Returns false for a bare repository, which has no working tree. */
export const isInWorkingTree = async (cwd: string): Promise<boolean> =>
  (await askLine(cwd, 'rev-parse', '--is-inside-work-tree')) === 'true';

interface GitDir {
  /** The folder is the top of a checkout, not a folder inside one. */
  isTop: boolean;
  /** Contains HEAD, FETCH_HEAD and the index. */
  gitDir: string;
  /** Contains the branches, which all worktrees of a repository share. */
  refsDir: string;
}

/** Returns undefined if the folder isn't in a repository. */
export async function findGitDir(cwd: string): Promise<GitDir | undefined> {
  const answer = await ask(cwd, 'rev-parse', '--show-cdup', '--git-dir');
  // The path may contain line breaks.
  const [, pathToTop, relativeDir] = /^(.*)\n([^]+)\n$/.exec(answer ?? '') ?? [];
  if (!relativeDir) return undefined;
  const gitDir = path.resolve(cwd, relativeDir);
  // Only a worktree has this file, which names the repository's main folder. Asking git would take another process.
  const commonDir = await readFile(path.join(gitDir, 'commondir'), 'utf8').catch(() => '');
  return { isTop: pathToTop === '', gitDir, refsDir: path.resolve(gitDir, commonDir.replace(/\n$/, '')) };
}

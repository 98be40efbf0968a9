// Questions to git that change nothing. One that it cannot answer has no answer, and is no failure.
import path from 'node:path';
import { type GitRunOptions, runGit } from './runGit';

/** A question takes no lock that the agent's own git may want, and takes names for names. */
export const QUERY = ['--no-optional-locks', '--literal-pathspecs'];

/** On a dead network drive git hangs for good, and what waits for its answer would too. */
export const QUERY_OPTIONS: GitRunOptions = { timeoutMs: 120_000, isOffline: true };

/** What git prints; null when it fails or cannot run. */
export async function ask(cwd: string, ...args: string[]): Promise<string | null> {
  if (!cwd) return null;
  const result = await runGit(cwd, [...QUERY, ...args], QUERY_OPTIONS).catch(() => null);
  return result?.exitCode === 0 ? result.stdout : null;
}

/** The same for an answer of one line. An empty one is none. */
export const askLine = async (cwd: string, ...args: string[]): Promise<string | null> =>
  (await ask(cwd, ...args))?.trim() || null;

/** False for a bare repository, which has no files to work on. */
export const isInWorkingTree = async (cwd: string): Promise<boolean> =>
  (await askLine(cwd, 'rev-parse', '--is-inside-work-tree')) === 'true';

interface GitDir {
  /** HEAD and what was fetched last. */
  gitDir: string;
  /** The branches, which all worktrees of a repository share. */
  refsDir: string;
}

/** Undefined unless the folder is the top of a checkout. */
export async function findGitDir(cwd: string): Promise<GitDir | undefined> {
  const answer = await ask(cwd, 'rev-parse', '--show-cdup', '--git-dir', '--git-common-dir');
  const [pathToTop, gitDir, commonDir] = answer?.split('\n') ?? [];
  if (pathToTop !== '' || !gitDir || !commonDir) return undefined;
  return { gitDir: path.resolve(cwd, gitDir), refsDir: path.resolve(cwd, commonDir) };
}

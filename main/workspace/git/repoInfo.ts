// Finds out whether a folder is in a git repository. If git can't open the repository, this says why.
import fs from 'node:fs/promises';
import path from 'node:path';
import { errorMessage, isEnoent } from '@/main/core/errors';
import { requireResponsive } from '@/main/core/responsiveFolder';
import type { RepoInfo } from '@/shared/types/git';
import { showInvisibleCharacters } from '@/shared/utils/invisibleCharacters';
import { ask, QUERY, QUERY_OPTIONS } from './askGit';
import { gitFailure, runGit, runGitStrict } from './runGit';

const NO_REPOSITORY: RepoInfo = { isRepo: false, branch: '', prefix: '' };

export async function readRepoInfo(cwd: string): Promise<RepoInfo> {
  if (!cwd) return NO_REPOSITORY;
  const query = ['rev-parse', '--is-inside-work-tree', '--show-prefix', '--abbrev-ref', 'HEAD'];
  try {
    const result = await runGit(cwd, [...QUERY, ...query], QUERY_OPTIONS);
    const [isInside, prefix = '', branch = ''] = result.stdout.split('\n');
    const isRepo = isInside === 'true';
    if (result.exitCode === 0) {
      // Git lists only the folder's own content here.
      const isUncommitted = prefix !== '' && (await ask(cwd, 'ls-tree', '--name-only', 'HEAD')) === '';
      const worktreeProblem = "This folder isn't committed on the current branch.";
      return { isRepo, branch, prefix, ...(isUncommitted && { worktreeProblem }) };
    }
    if (!isInside) throw new Error(gitFailure(result, 'rev-parse'));
    // Git has opened the repository, but its branch has no commit. That is normal for a new branch. If the branch is
    // damaged, the next command fails too.
    const askStrict = (...args: string[]) => runGitStrict(cwd, [...QUERY, ...args], QUERY_OPTIONS);
    const unborn = { isRepo, branch: (await askStrict('symbolic-ref', '--short', 'HEAD')).trim(), prefix };
    const refs = await askStrict('for-each-ref', '--count=1', 'refs/heads', 'refs/remotes');
    return refs ? unborn : { ...unborn, isEmpty: true };
  } catch (error) {
    const problem = await findProblem(cwd, error);
    return problem === undefined ? NO_REPOSITORY : { ...NO_REPOSITORY, problem };
  }
}

/**
 * Git fails in the same way without a repository and with one that it can't open. Only its message is different, and
 * that depends on the user's language. So this looks for the repository itself.
 */
async function findProblem(cwd: string, failure: unknown): Promise<string | undefined> {
  try {
    await requireResponsive(cwd);
  } catch (error) {
    return errorMessage(error);
  }
  if (await isMissing(cwd)) return `This folder is missing: ${showInvisibleCharacters(cwd)}`;
  if (!(await isInCheckout(cwd))) return undefined;
  if (isEnoent(failure)) return 'This folder is a git repository, but git is not installed.';
  // Git may suggest a command that contains the folder's name.
  return `Git can't open this repository: ${showInvisibleCharacters(errorMessage(failure))}`;
}

/**
 * Whether the folder or one above it contains `.git`. Like git, this ignores what is on another drive, and an empty
 * folder with this name.
 */
async function isInCheckout(cwd: string): Promise<boolean> {
  try {
    const start = await fs.realpath(cwd);
    const { dev } = await fs.stat(start);
    for (let folder = start; ; folder = path.dirname(folder)) {
      const gitDir = path.join(folder, '.git');
      const found = await fs.lstat(gitDir).catch(() => undefined);
      if (found?.dev === dev && !(await isEmptyFolder(gitDir))) return true;
      if (folder === path.dirname(folder)) return false;
    }
  } catch {
    // The folder can't be read.
    return false;
  }
}

export const isMissing = (folder: string): Promise<boolean> => fs.access(folder).then(() => false, isEnoent);

const isEmptyFolder = (folder: string): Promise<boolean> =>
  fs.readdir(folder).then(
    (names) => names.length === 0,
    () => false,
  );

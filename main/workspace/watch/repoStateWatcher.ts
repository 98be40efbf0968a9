// Notifies the page when a repository's branches, its checked-out commit, its index or the last fetch have changed.
import fs from 'node:fs/promises';
import path from 'node:path';
import { ChangeReporter } from '@/main/core/watch/changeReporter';
import { ask, findGitDir } from '../git/askGit';
import { WatcherBase } from './watcherBase';

/**
 * These files say what is checked out, staged and fetched. In git's newer format for branches, the last one changes with
 * every commit.
 */
const STATE_FILES = ['HEAD', 'index', 'FETCH_HEAD', 'reftable/tables.list'];

/** Each format for branches has its own folder. */
const isWithoutBranches = (folder: string) => !/^(refs|reftable)\b/.test(folder);

/** Stands for the repository itself. Another one may have taken its place. */
const REPOSITORY = '.git';

/** Every `git status` locks the index. That can't change a branch, and listing thousands of them takes a moment. */
const CHANGE_NO_BRANCH = [REPOSITORY, 'index', 'index.lock'];

export class RepoStateWatcher extends WatcherBase {
  /** Call this when there may be a repository where there was none, even if the folder already belonged to another. */
  lookAgain(cwd: string): void {
    this.reporterOf(cwd)?.schedule(REPOSITORY);
  }

  protected override attachSubscriptions(cwd: string): ChangeReporter {
    let found: Awaited<ReturnType<typeof findGitDir>>;
    let branches: string | null = null;
    let known: string | undefined;
    const compare = async (paths?: string[]) => {
      if (!paths || paths.includes(REPOSITORY)) found = await findGitDir(cwd);
      if (!found) return;
      const { gitDir, refsDir } = found;
      const areNew = [gitDir, refsDir].map(
        (dir) => reporter.subscribeTo(dir, { isIgnored: isWithoutBranches }) !== undefined,
      );
      // The report that follows compares everything.
      if (areNew.includes(true)) return;
      if (!paths?.every((file) => CHANGE_NO_BRANCH.includes(file))) branches = (await listBranches(cwd)) ?? branches;
      const versions = await Promise.all(STATE_FILES.map((name) => versionOf(path.join(gitDir, name))));
      const state = [gitDir, ...versions, branches].join('\n');
      if (state !== known) this.emit({ type: 'repoStateChanged', cwd });
      known = state;
    };
    const reporter = new ChangeReporter({ debounceMs: 200, report: compare });
    reporter.schedule('.');
    return reporter;
  }
}

/** The number is limited, because git's output is cut at a random place if it is too long. */
const listBranches = (cwd: string): Promise<string | null> =>
  ask(cwd, 'for-each-ref', 'refs/heads', 'refs/remotes', '--count=20000', '--format=%(HEAD)%(objectname) %(refname)');

const versionOf = (file: string): Promise<string> =>
  fs.stat(file).then(
    ({ ino, mtimeMs }) => `${ino} ${mtimeMs}`,
    () => 'missing',
  );

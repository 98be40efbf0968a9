// Answers the application's questions about a local repository, and fetches, pulls and checks out. If git can't answer
// a question, the result is empty, so that callers may ask about any folder. Only a diff that fails halfway throws.
import { readFile } from 'node:fs/promises';
import path from 'node:path';
import { errorMessage } from '@/main/core/errors';
import { createLogger } from '@/main/core/logging';
import { FreshRuns } from '@/main/core/sharedRuns';
import { MAX_TEXT_SIZE } from '@/shared/types/files';
import {
  type BranchesInfo,
  FALLBACK_MERGE_BASE,
  GIT_OUTPUT_CUT_MARK,
  type GitDiffScope,
  type GitFileStatus,
  type GitLogEntry,
  type GitMutationResult,
  REPLACEMENT_CHARACTER,
  type RepoInfo,
  type UntrackedLineCounts,
} from '@/shared/types/git';
import { BEFORE_FIRST_COMMIT, isGitRef, ORIGIN_REF_PREFIX } from '@/shared/utils/gitRefs';
import { ask, askLine, findGitDir, isInWorkingTree, listRefs, QUERY, QUERY_OPTIONS } from './askGit';
import { FileTexts } from './fileTexts';
import {
  BRANCH_FORMAT,
  LOG_FORMAT,
  parseBranchUpstreams,
  parseLog,
  parsePorcelain,
  parseRemoteBranches,
  parseRemoteToOwnerRepo,
  REMOTE_BRANCH_FORMAT,
} from './gitOutput';
import { FETCH, gitFailure, type GitRunOptions, type GitRunResult, runGit } from './runGit';
import { withoutOwnFilters } from './ownFilters';
import { readRepoInfo } from './repoInfo';
import { countUntrackedLines } from './untrackedLines';

const log = createLogger('git');

const NETWORK_OPTIONS: GitRunOptions = { timeoutMs: 120_000 };

const BRANCH_REF_PREFIX = 'refs/heads/';

/**
 * Produces git's plain format, whatever the user or the repository has configured. Of the configured programs, only
 * filters run.
 */
const DIFF = [
  // A diff refreshes the index and locks it, even with `--no-optional-locks`.
  ...['-c', 'diff.autoRefreshIndex=false', '-c', 'diff.suppressBlankEmpty=false'],
  ...['diff', '--relative', '--no-ext-diff', '--no-textconv', '--no-color', '--src-prefix=a/', '--dst-prefix=b/'],
  // Otherwise git may list a submodule's changes with a second git process, which would run the programs that the
  // submodule configures.
  '--submodule=short',
];

/**
 * Makes git say only that a large file differs. The page doesn't show more of it anyway, and a single generated file can
 * be longer than all other changes.
 */
const WITHOUT_LARGE_FILES = ['-c', `core.bigFileThreshold=${MAX_TEXT_SIZE}`];

/**
 * What teams merge into: the origin's default branch, and branches with the usual names on any remote. In a fork, the
 * origin's own is often old, and a team with "develop" merges into "main" only for a release.
 */
const SHARED_BRANCHES = [
  'refs/remotes/origin/HEAD',
  ...['main', 'master', 'trunk', 'develop', 'dev', 'release/*', 'release-[v0-9]*'].map(
    (name) => `refs/remotes/*/${name}`,
  ),
];

/** How git marks a submodule in a list of files. */
const SUBMODULE_MODE = '160000';

/** Git would treat such a name as an option. */
const isOption = (ref: string): boolean => ref.startsWith('-');

interface UnpushedInfo {
  /** The number of commits that no branch and no tag contains. */
  ahead: number;
  /** False if git can't count them. */
  hasUpstream: boolean;
}

interface OriginInfo extends Pick<RepoInfo, 'isRepo' | 'problem'> {
  originUrl: string | null;
  defaultBranch: string | null;
}

export class GitService {
  private readonly fileTexts = new FileTexts((cwd) => this.optionsFor(cwd));
  private readonly diffs = new FreshRuns<string>();
  /** The page asks again every few seconds. */
  private readonly loggedProblems = new Set<string>();

  /**
   * A repository can configure programs that git runs when it compares files or fetches what a partial clone lacks.
   * They run only in folders where the user has started to work. Merely looking at a folder must not run anything from
   * it.
   */
  constructor(private readonly isWorkedIn: (cwd: string) => boolean = () => true) {}

  isRepo(cwd: string): Promise<boolean> {
    return isInWorkingTree(cwd);
  }

  async repoInfo(cwd: string): Promise<RepoInfo> {
    const info = await readRepoInfo(cwd);
    const { problem } = info;
    if (problem && !this.loggedProblems.has(problem)) {
      this.loggedProblems.add(problem);
      log.warn(`Changes and worktrees are not available. ${problem}`);
    }
    return info;
  }

  async status(cwd: string): Promise<GitFileStatus[]> {
    const [folder, output] = await Promise.all([
      ask(cwd, 'rev-parse', '--show-prefix'),
      this.compareFiles(cwd, ['status', '--porcelain=v1', '-z', '--untracked-files=all'], '.').catch(() => null),
    ]);
    if (folder === null || output?.exitCode !== 0) return [];
    return parsePorcelain(output.stdout, folder.replace(/\n$/, ''));
  }

  /** `baseRef` is the session's base, as for `resolveMergeBase`. */
  diff(cwd: string, scope: GitDiffScope, file?: string, baseRef?: string): Promise<string> {
    return this.diffs.join([cwd, scope, file, baseRef].join('\0'), () => this.readDiff(cwd, scope, file, baseRef));
  }

  private async readDiff(cwd: string, scope: GitDiffScope, file?: string, baseRef?: string): Promise<string> {
    const target = (await this.isRepo(cwd)) && (await this.diffTarget(cwd, scope, baseRef));
    if (!target) return '';
    const compare = (...options: string[]) =>
      this.compareFiles(cwd, [...options, ...DIFF, target], ...(file ? [file] : []));
    let result = await compare();
    if (result.stdout.endsWith(GIT_OUTPUT_CUT_MARK)) {
      const shorter = await compare(...WITHOUT_LARGE_FILES);
      // Git fails if such a file is being written.
      if (shorter.exitCode === 0) result = shorter;
    }
    // Git stops at the first file that it can't compare.
    if (result.exitCode !== 0) throw new Error(gitFailure(result, 'diff').split('\n').at(-1));
    return result.stdout;
  }

  private optionsFor(cwd: string): GitRunOptions {
    return { ...QUERY_OPTIONS, isOffline: !this.isWorkedIn(cwd) };
  }

  private async compareFiles(cwd: string, command: readonly string[], ...paths: string[]): Promise<GitRunResult> {
    const restricted = async () => [
      ...(await withoutOwnFilters(cwd)),
      ...command,
      // A submodule has its own settings, which could name other programs.
      '--ignore-submodules=dirty',
    ];
    const args = this.isWorkedIn(cwd) ? command : await restricted();
    return runGit(cwd, [...QUERY, ...args, '--', ...paths], this.optionsFor(cwd));
  }

  /**
   * Returns git's argument for the scope, or null if there is nothing to compare with, for example on a branch with a
   * single commit.
   */
  private async diffTarget(cwd: string, scope: GitDiffScope, baseRef?: string): Promise<string | null> {
    // A file in conflict has several versions in the index. Without this option, git prints a combined format that
    // isn't meant for programs.
    if (scope === 'uncommitted') return '--ours';
    if (scope === 'staged') return '--cached';
    const base = await this.resolveMergeBase(cwd, baseRef);
    const target = scope === 'branch' ? `${base}..HEAD` : base;
    return (await askLine(cwd, 'rev-parse', '--revs-only', target)) && target;
  }

  untrackedLineCounts(cwd: string, paths: readonly string[]): Promise<UntrackedLineCounts> {
    return countUntrackedLines(cwd, paths);
  }

  /** Returns the text as git stores it. An empty ref means the index. The result is empty if there is no such file. */
  async showFile(cwd: string, ref: string, filePath: string): Promise<string> {
    if (!filePath || filePath.split('/').includes('..')) return '';
    const read = (name: string) => this.fileTexts.read(cwd, name);
    if (filePath.includes(REPLACEMENT_CHARACTER)) return read(await findObject(cwd, ref, filePath));
    // A file in conflict has several versions in the index. Its diff compares with number 2 (`--ours`).
    const texts = await Promise.all([read(`${ref}:./${filePath}`), ref === '' ? read(`:2:./${filePath}`) : '']);
    return texts[0] || texts[1];
  }

  /** Whether the commit lacks a file or folder. A submodule counts as having all its files. */
  async lacksFile(cwd: string, ref: string, filePath: string): Promise<boolean> {
    if (isOption(ref)) return false;
    for (let place = filePath; place !== '.'; place = path.posix.dirname(place)) {
      const entry = await ask(cwd, 'ls-tree', ref, '--', place);
      if (entry !== '') return place !== filePath && entry !== null && !entry.startsWith(SUBMODULE_MODE);
    }
    return true;
  }

  /**
   * Returns the latest commit that the branch shares with one of `SHARED_BRANCHES`. If there is none, the session's base
   * takes its place, or the upstream branch if the session works on its base itself. The base of a session that began
   * before the first commit is an empty tree, unless the agent has cloned a repository. Only a clone creates the first
   * of these branches, while a push creates the others.
   */
  async resolveMergeBase(cwd: string, baseRef = ''): Promise<string> {
    const find = (...refs: string[]) => askLine(cwd, 'merge-base', 'HEAD', ...refs);
    const refs = SHARED_BRANCHES.slice(0, baseRef === BEFORE_FIRST_COMMIT ? 1 : undefined);
    const shared = await askLine(cwd, 'for-each-ref', '--format=%(objectname)', ...refs);
    // Unlike `merge-base` alone, this doesn't search the history for the beginning of each old release.
    const own = shared && (await ask(cwd, 'rev-list', '--boundary', 'HEAD', '--not', ...shared.split('\n')));
    const forks = own === '' ? ['HEAD'] : own?.match(/(?<=^-)\w+/gm);
    const fork = forks && (await find(...forks));
    if (fork || isOption(baseRef)) return fork || FALLBACK_MERGE_BASE;
    const isCheckedOut = ['', 'HEAD', await this.currentBranch(cwd)].includes(baseRef);
    const base = baseRef === BEFORE_FIRST_COMMIT ? emptyTree(cwd) : find(isCheckedOut ? '@{upstream}' : baseRef);
    return (await base) ?? FALLBACK_MERGE_BASE;
  }

  async commitsAhead(cwd: string, baseRef: string): Promise<number> {
    const base = baseRef.trim();
    if (!base || isOption(base)) return 0;
    // If the agent has cloned a repository, the commits that came with it aren't the session's.
    const start = base === BEFORE_FIRST_COMMIT ? await this.resolveMergeBase(cwd, base) : base;
    return Number(await askLine(cwd, 'rev-list', '--count', `${start}..HEAD`, '--')) || 0;
  }

  /** Counts the commits that would be lost with the worktree. A branch stays in the repository, pushed or not. */
  async unpushedInfo(cwd: string): Promise<UnpushedInfo> {
    if (!(await this.isRepo(cwd))) return { ahead: 0, hasUpstream: true };
    const lost = await askLine(cwd, 'rev-list', '--count', ...(await commitsWithoutBranch(cwd)), '--');
    return { ahead: Number(lost), hasUpstream: lost !== null };
  }

  async log(cwd: string, limit = 20): Promise<GitLogEntry[]> {
    // Otherwise git would check signatures with a program that the repository configures, and print the result among
    // the commits.
    const options = ['--no-show-signature', '--encoding=UTF-8', `--format=${LOG_FORMAT}`];
    return parseLog((await ask(cwd, 'log', '-n', String(limit), ...options)) ?? '');
  }

  /**
   * `only` leaves out all other local branches. In a repository with a long history, comparing each of them with its
   * upstream takes seconds.
   */
  async branches(cwd: string, only = ''): Promise<BranchesInfo> {
    const isRepo = await this.isRepo(cwd);
    const [current, local, remote] = isRepo
      ? await Promise.all([
          this.currentBranch(cwd),
          listRefs(cwd, `refs/heads/${only}`, BRANCH_FORMAT),
          listRefs(cwd, 'refs/remotes', REMOTE_BRANCH_FORMAT),
        ])
      : [''];
    return {
      current,
      detached: current === 'HEAD',
      ...parseBranchUpstreams(local ?? ''),
      remoteBranches: parseRemoteBranches(remote ?? ''),
    };
  }

  private async currentBranch(cwd: string): Promise<string> {
    return (await askLine(cwd, 'rev-parse', '--abbrev-ref', 'HEAD')) ?? '';
  }

  /** Returns the id of the commit that is checked out, or `BEFORE_FIRST_COMMIT` on a branch without commits. */
  async headCommit(cwd: string): Promise<string> {
    return (await askLine(cwd, 'rev-parse', '--verify', '--quiet', 'HEAD')) ?? BEFORE_FIRST_COMMIT;
  }

  async isRemoteTrackingRef(cwd: string, ref: string): Promise<boolean> {
    return ref !== '' && (await ask(cwd, 'rev-parse', '--verify', '--quiet', `refs/remotes/${ref}`)) !== null;
  }

  async getGitRemote(cwd: string): Promise<string | null> {
    const url = (await this.isRepo(cwd)) && (await askLine(cwd, 'config', '--get', 'remote.origin.url'));
    return url ? parseRemoteToOwnerRepo(url) : null;
  }

  async getOriginInfo(cwd: string): Promise<OriginInfo> {
    if (!(await this.isRepo(cwd))) {
      const { problem } = await this.repoInfo(cwd);
      return { isRepo: false, problem, originUrl: null, defaultBranch: null };
    }
    const originUrl = await askLine(cwd, 'remote', 'get-url', 'origin');
    const head = originUrl && (await askLine(cwd, 'symbolic-ref', `${ORIGIN_REF_PREFIX}HEAD`));
    const defaultBranch = head?.startsWith(ORIGIN_REF_PREFIX) ? head.slice(ORIGIN_REF_PREFIX.length) : null;
    return { isRepo: true, originUrl, defaultBranch };
  }

  fetchAll(cwd: string): Promise<GitMutationResult> {
    return runMutation(cwd, ['fetch', '--all', '--prune'], NETWORK_OPTIONS);
  }

  /** Fast-forwards the checked-out branch to its upstream. Git refuses if anything would be lost. */
  async fastForwardBranch(cwd: string, branch: string): Promise<GitMutationResult> {
    const refuse = (stderr: string): GitMutationResult => ({ ok: false, stderr });
    if (!isGitRef(branch)) return refuse('Invalid branch name');
    const current = await this.currentBranch(cwd);
    if (current !== branch) return refuse(`HEAD is on '${current || 'unknown'}', not '${branch}'`);
    const upstream = await askLine(cwd, 'rev-parse', '--abbrev-ref', '@{upstream}');
    if (!upstream) return refuse(`Branch '${branch}' has no upstream`);
    // The steps of `git pull`, which would overwrite ignored files, such as the user's own notes.
    const fetched = await runMutation(cwd, [...FETCH], NETWORK_OPTIONS);
    if (!fetched.ok) return fetched;
    // The other steps have no timeout. Filters may take long to download large files, and if git were killed, it would
    // leave a lock and only some of the new files.
    const merged = await runMutation(cwd, ['merge', '--ff-only', '--no-overwrite-ignore', '@{upstream}']);
    if (!merged.ok || (await askLine(cwd, 'config', '--type=bool', 'submodule.recurse')) !== 'true') return merged;
    return runMutation(cwd, ['submodule', 'update', '--recursive', '--checkout']);
  }

  /** Checks out a local branch. If it doesn't exist, it is created from the branch with the same name on `remote`. */
  async checkout(cwd: string, branch: string, remote?: string): Promise<void> {
    if (!cwd) throw new Error('checkout: cwd is required');
    if (isOption(branch)) throw new Error(`invalid reference: ${branch}`);
    const fullName = (ref: string) => askLine(cwd, 'rev-parse', '--symbolic-full-name', ref);
    const [wanted, current] = await Promise.all([
      // A tag may have the same name as the remote branch.
      fullName(remote ? `heads/${branch}` : branch),
      fullName('HEAD'),
    ]);
    // During an unfinished merge, `git switch` fails even if the branch is already checked out.
    if (wanted && wanted === current) return;
    // If a tag has the same name, lists show the branch as "heads/name". Git would check that out with a detached HEAD.
    const name = wanted?.startsWith(BRANCH_REF_PREFIX) ? wanted.slice(BRANCH_REF_PREFIX.length) : branch;
    // Unlike `checkout`, `switch` refuses to leave an unfinished merge or rebase, and doesn't mistake a file's name for
    // a branch.
    const isNew = remote && !wanted;
    const target = isNew ? ['--create', branch, `refs/remotes/${remote}/${branch}`] : [name];
    // `--track` would fail in a clone that contains only a different branch.
    const result = await runGit(cwd, ['-c', 'branch.autoSetupMerge=true', 'switch', ...target]);
    if (result.exitCode !== 0) throw new Error(gitFailure(result, `checkout ${branch}`));
  }
}

/**
 * Selects the commits that only this worktree has. HEAD lacks those that a rebase has not applied yet, and those that
 * were left by checking out something else. If they were on a branch that still exists, it has kept or replaced them.
 * The commit that the worktree started from doesn't count, even if its branch has been amended or deleted since.
 */
async function commitsWithoutBranch(cwd: string): Promise<string[]> {
  const git = await findGitDir(cwd);
  const read = (file: string) => (git ? readFile(path.join(git.gitDir, file), 'utf8').catch(() => '') : '');
  const log = (await read('logs/HEAD')) || (await readStoredLog(cwd));
  const list = await ask(cwd, 'for-each-ref', '--format=%(refname:lstrip=2)', 'refs/heads');
  const branches = new Set(list?.split('\n'));
  // If no branch was checked out, the log names the commit instead.
  const checkouts = log.matchAll(/^(?!0+ )(\w+) (?!\1 ).*\tcheckout: moving from (\S+) /gm);
  const left = [
    ...Array.from(checkouts, ([, id = '', from = '']) => (branches.has(from) ? '' : id)),
    // `git switch --orphan` isn't in the log, but the next commit has no parent.
    ...Array.from(log.matchAll(/^\w+ (\w+) .*\n(?=0+ )/gm), ([, id = '']) => id),
  ];
  const unapplied = (await read('rebase-merge/orig-head')).trim();
  const [, start = ''] = /^0+ (\w+)/.exec(log) ?? [];
  return ['HEAD', unapplied, ...left, '--not', '--branches', '--tags', '--remotes', start].filter(Boolean);
}

/**
 * Returns what the file "logs/HEAD" would contain. A repository in git's newer format, "reftable", doesn't have this
 * file, and git prints only the new commit of each entry. The old one is in the message of a checkout. Otherwise, it is
 * the new one of the previous entry, unless git has expired that entry.
 */
async function readStoredLog(cwd: string): Promise<string> {
  const options = ['--walk-reflogs', '--no-show-signature', '--format=%H%x09%gs'];
  const entries = (await ask(cwd, 'log', ...options, 'HEAD'))?.split('\n').slice(0, -1) ?? [];
  let previous: string | undefined;
  const lines = entries.reverse().map((entry) => {
    const [id = '', message = ''] = entry.split('\t');
    const [, left = previous ?? id] = /^checkout: moving from ([\da-f]{40,}) /.exec(message) ?? [];
    // A new worktree's first entry has no message.
    const isFirst = message === '' || message.startsWith('commit (initial)');
    previous = id;
    return `${isFirst ? '0' : left} ${id} \t${message}\n`;
  });
  return lines.join('');
}

/** Returns the id of a tree without files, which depends on the repository's hash algorithm. */
const emptyTree = (cwd: string): Promise<string | null> => askLine(cwd, 'hash-object', '-t', 'tree', '--stdin');

/**
 * Finds a file whose name isn't valid UTF-8. Its path has already been decoded, so git wouldn't find it, but git's own
 * list is decoded in the same way. Returns the object's id, or an empty text.
 */
async function findObject(cwd: string, ref: string, filePath: string): Promise<string> {
  if (isOption(ref)) return '';
  const list = await (ref ? ask(cwd, 'ls-tree', '-r', '-z', ref) : ask(cwd, 'ls-files', '--stage', '-z'));
  const objects = list?.split('\0').map((entry) => /^\d+ (?:blob )?([\da-f]+)(?: [02])?\t(.*)$/s.exec(entry));
  return objects?.find((object) => object?.[2] === filePath)?.[1] ?? '';
}

async function runMutation(
  cwd: string,
  [verb, ...args]: [string, ...string[]],
  options?: GitRunOptions,
): Promise<GitMutationResult> {
  if (!cwd) return { ok: false, stderr: 'No repository path' };
  try {
    const result = await runGit(cwd, [verb, ...args], options);
    return result.exitCode === 0 ? { ok: true } : { ok: false, stderr: gitFailure(result, verb) };
  } catch (error) {
    return { ok: false, stderr: errorMessage(error) };
  }
}

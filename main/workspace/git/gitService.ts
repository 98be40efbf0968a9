// Answers what the application wants to know of a local repository, and fetches, pulls and checks out. A question that
// git cannot answer gets an empty value, so that anything may ask about any folder. Only a diff that breaks off fails.
import { errorMessage } from '@/main/core/errors';
import { KeyedQueue } from '@/main/core/keyedWriteQueue';
import {
  type BranchesInfo,
  FALLBACK_MERGE_BASE,
  type GitDiffScope,
  type GitFileStatus,
  type GitLogEntry,
  type GitMutationResult,
  type RepoInfo,
  type UntrackedLineCounts,
} from '@/shared/types/git';
import { isGitRef, ORIGIN_REF_PREFIX } from '@/shared/utils/gitRefs';
import { ask, askLine, isInWorkingTree, QUERY, QUERY_OPTIONS } from './askGit';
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
import { gitFailure, type GitRunOptions, type GitRunResult, runGit } from './runGit';
import { withoutOwnFilters } from './ownFilters';
import { countUntrackedLines } from './untrackedLines';

const NETWORK_OPTIONS: GitRunOptions = { timeoutMs: 120_000 };

const BRANCH_REF_PREFIX = 'refs/heads/';

/** Whatever the user or the repository has set: git's own plain text. Of the programs that it names, only filters run. */
const DIFF = [
  // A diff refreshes the index, and takes its lock for that, whatever is said of optional locks.
  ...['-c', 'diff.autoRefreshIndex=false', '-c', 'diff.suppressBlankEmpty=false'],
  ...['diff', '--relative', '--no-ext-diff', '--no-textconv', '--no-color', '--src-prefix=a/', '--dst-prefix=b/'],
  // Otherwise a submodule's changes may be listed by a git of its own, which would run what the submodule names.
  '--submodule=short',
];

/** Git would take it for an option. */
const isOption = (ref: string): boolean => ref.startsWith('-');

interface UnpushedInfo {
  ahead: number;
  hasUpstream: boolean;
}

interface OriginInfo {
  isRepo: boolean;
  originUrl: string | null;
  defaultBranch: string | null;
}

export class GitService {
  private readonly fileTexts = new FileTexts((cwd) => this.optionsFor(cwd));
  private readonly diffQueue = new KeyedQueue();
  /** Those that have not begun to read. */
  private readonly waitingDiffs = new Map<string, Promise<string>>();

  /**
   * A repository can name programs that git runs when it compares files or fetches what a partial clone lacks. They run
   * only in a folder where the user has begun to work: just looking at one must not run anything from it.
   */
  constructor(private readonly isWorkedIn: (cwd: string) => boolean = () => true) {}

  isRepo(cwd: string): Promise<boolean> {
    return isInWorkingTree(cwd);
  }

  async repoInfo(cwd: string): Promise<RepoInfo> {
    const answer = await ask(cwd, 'rev-parse', '--is-inside-work-tree', '--abbrev-ref', 'HEAD', '--show-prefix');
    const [isInside, branch = '', prefix = ''] = answer?.split('\n') ?? [];
    return { isRepo: isInside === 'true', branch, prefix };
  }

  async status(cwd: string): Promise<GitFileStatus[]> {
    const [folder, output] = await Promise.all([
      ask(cwd, 'rev-parse', '--show-prefix'),
      this.compareFiles(cwd, ['status', '--porcelain=v1', '-z', '--untracked-files=all'], '.').catch(() => null),
    ]);
    if (folder === null || output?.exitCode !== 0) return [];
    return parsePorcelain(output.stdout, folder.replace(/\n$/, ''));
  }

  /**
   * A diff that already runs may have read a file before its last change: who asks now gets the next one. All who ask
   * before that begins share it.
   */
  diff(cwd: string, scope: GitDiffScope, file?: string): Promise<string> {
    const key = [cwd, scope, file].join('\0');
    const waiting = this.waitingDiffs.get(key);
    if (waiting) return waiting;
    const next = this.diffQueue.enqueue(key, () => {
      this.waitingDiffs.delete(key);
      return this.readDiff(cwd, scope, file);
    });
    this.waitingDiffs.set(key, next);
    return next;
  }

  private async readDiff(cwd: string, scope: GitDiffScope, file?: string): Promise<string> {
    const compared = (await this.isRepo(cwd)) && (await this.compared(cwd, scope));
    if (!compared) return '';
    const result = await this.compareFiles(cwd, [...DIFF, compared], ...(file ? [file] : []));
    // Git gives up at the first file that it cannot compare.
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
      // A submodule has settings of its own.
      '--ignore-submodules=dirty',
    ];
    const args = this.isWorkedIn(cwd) ? command : await restricted();
    return runGit(cwd, [...QUERY, ...args, '--', ...paths], this.optionsFor(cwd));
  }

  /** Null for a branch without a base, such as one with a single commit. */
  private async compared(cwd: string, scope: GitDiffScope): Promise<string | null> {
    // A file in conflict has several texts in the index. Without a choice git prints a form that only people can read.
    if (scope === 'uncommitted') return '--ours';
    if (scope === 'staged') return '--cached';
    const base = await askLine(cwd, 'rev-parse', '--verify', '--quiet', await this.resolveMergeBase(cwd));
    return base && scope === 'branch' ? `${base}...HEAD` : base;
  }

  untrackedLineCounts(cwd: string, paths: readonly string[]): Promise<UntrackedLineCounts> {
    return countUntrackedLines(cwd, paths);
  }

  /** The text as git keeps it; an empty ref means the index. Empty for what is no file there. */
  async showFile(cwd: string, ref: string, filePath: string): Promise<string> {
    if (!filePath || filePath.split('/').includes('..')) return '';
    const read = (name: string) => this.fileTexts.read(cwd, name);
    // A file in conflict has several texts in the index. The second is the one that its diff starts from.
    const texts = await Promise.all([read(`${ref}:./${filePath}`), ref === '' ? read(`:2:./${filePath}`) : '']);
    return texts[0] || texts[1];
  }

  /** Where the branch left the origin's default branch. */
  async resolveMergeBase(cwd: string): Promise<string> {
    return (await askLine(cwd, 'merge-base', 'HEAD', 'origin/HEAD')) ?? FALLBACK_MERGE_BASE;
  }

  async commitsAhead(cwd: string, baseRef: string): Promise<number> {
    const base = baseRef.trim();
    if (!base || isOption(base)) return 0;
    return Number(await askLine(cwd, 'rev-list', '--count', `${base}..HEAD`, '--')) || 0;
  }

  async unpushedInfo(cwd: string): Promise<UnpushedInfo> {
    if (!(await this.isRepo(cwd))) return { ahead: 0, hasUpstream: true };
    const count = await askLine(cwd, 'rev-list', '--count', '@{upstream}..HEAD', '--');
    return { ahead: Number(count) || 0, hasUpstream: count !== null };
  }

  async log(cwd: string, limit = 20): Promise<GitLogEntry[]> {
    // A signature would be checked with the program that the repository names, and printed among the commits.
    const options = ['--no-show-signature', '--encoding=UTF-8', `--format=${LOG_FORMAT}`];
    return parseLog((await ask(cwd, 'log', '-n', String(limit), ...options)) ?? '');
  }

  async branches(cwd: string): Promise<BranchesInfo> {
    const list = (refs: string, format: string) =>
      ask(cwd, 'for-each-ref', refs, '--sort=-committerdate', `--format=${format}`);
    const isRepo = await this.isRepo(cwd);
    const [current, local, remote] = isRepo
      ? await Promise.all([
          this.currentBranch(cwd),
          list('refs/heads', BRANCH_FORMAT),
          list('refs/remotes', REMOTE_BRANCH_FORMAT),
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

  async isRemoteTrackingRef(cwd: string, ref: string): Promise<boolean> {
    return ref !== '' && (await ask(cwd, 'rev-parse', '--verify', '--quiet', `refs/remotes/${ref}`)) !== null;
  }

  async getGitRemote(cwd: string): Promise<string | null> {
    const url = (await this.isRepo(cwd)) && (await askLine(cwd, 'config', '--get', 'remote.origin.url'));
    return url ? parseRemoteToOwnerRepo(url) : null;
  }

  async getOriginInfo(cwd: string): Promise<OriginInfo> {
    const isRepo = await this.isRepo(cwd);
    const originUrl = isRepo ? await askLine(cwd, 'remote', 'get-url', 'origin') : null;
    const head = originUrl && (await askLine(cwd, 'symbolic-ref', `${ORIGIN_REF_PREFIX}HEAD`));
    const defaultBranch = head?.startsWith(ORIGIN_REF_PREFIX) ? head.slice(ORIGIN_REF_PREFIX.length) : null;
    return { isRepo, originUrl, defaultBranch };
  }

  fetchAll(cwd: string): Promise<GitMutationResult> {
    return runMutation(cwd, ['fetch', '--all', '--prune'], NETWORK_OPTIONS);
  }

  /** Moves the branch that is checked out to the one that it follows; git refuses where that would lose anything. */
  async fastForwardBranch(cwd: string, branch: string): Promise<GitMutationResult> {
    const refuse = (stderr: string): GitMutationResult => ({ ok: false, stderr });
    if (!isGitRef(branch)) return refuse('Invalid branch name');
    const current = await this.currentBranch(cwd);
    if (current !== branch) return refuse(`HEAD is on '${current || 'unknown'}', not '${branch}'`);
    const upstream = await askLine(cwd, 'rev-parse', '--abbrev-ref', '@{upstream}');
    if (!upstream) return refuse(`Branch '${branch}' has no upstream`);
    // The user may have set that a pull rebases.
    return runMutation(cwd, ['pull', '--ff-only', '--no-rebase'], NETWORK_OPTIONS);
  }

  /** Checks out a local branch. Where there is none, the remote says from whose branch of that name it is made. */
  async checkout(cwd: string, branch: string, remote?: string): Promise<void> {
    if (!cwd) throw new Error('checkout: cwd is required');
    if (isOption(branch)) throw new Error(`invalid reference: ${branch}`);
    const fullName = (ref: string) => askLine(cwd, 'rev-parse', '--symbolic-full-name', ref);
    const [wanted, current] = await Promise.all([
      // A tag may have the name of the remote branch.
      fullName(remote ? `heads/${branch}` : branch),
      fullName('HEAD'),
    ]);
    // Git would forget a merge that is under way, even where there is nothing to switch.
    if (wanted && wanted === current) return;
    // Beside a tag of the same name, the lists call a branch "heads/name". Git would check that out without the branch.
    const name = wanted?.startsWith(BRANCH_REF_PREFIX) ? wanted.slice(BRANCH_REF_PREFIX.length) : branch;
    // Unlike `checkout`, this refuses to leave a merge or rebase, and takes no file's name for a branch.
    const isNew = remote && !wanted;
    const target = isNew ? ['--create', branch, `refs/remotes/${remote}/${branch}`] : [name];
    // The option to follow the remote branch would fail in a clone that was made of another single branch.
    const result = await runGit(cwd, ['-c', 'branch.autoSetupMerge=true', 'switch', ...target]);
    if (result.exitCode !== 0) throw new Error(gitFailure(result, `checkout ${branch}`));
  }
}

async function runMutation(
  cwd: string,
  [verb, ...args]: [string, ...string[]],
  options: GitRunOptions,
): Promise<GitMutationResult> {
  if (!cwd) return { ok: false, stderr: 'No repository path' };
  try {
    const result = await runGit(cwd, [verb, ...args], options);
    return result.exitCode === 0 ? { ok: true } : { ok: false, stderr: gitFailure(result, verb) };
  } catch (error) {
    return { ok: false, stderr: errorMessage(error) };
  }
}

// Git data that both sides use. Every path is relative to the folder that was requested.

export interface RepoInfo {
  isRepo: boolean;
  /** "HEAD" if no branch is checked out; empty outside a repository. */
  branch: string;
  /** The folder's location in its repository, such as "packages/app/". Empty for the top-level folder. */
  prefix: string;
  /** There are no commits yet, so neither a worktree nor another branch can be checked out. */
  isEmpty?: true;
  /** For the user: why a worktree would lack this folder. Missing if it wouldn't. */
  worktreeProblem?: string;
  /** For the user: why git can't open the folder's repository. Missing if it can, and for a folder without one. */
  problem?: string;
}

/** `index` and `working` are the letters of git's short status. Untracked files have "?" in both. */
export interface GitFileStatus {
  /** For a renamed file: "old -> new". */
  path: string;
  index: string;
  working: string;
}

export const GIT_DIFF_SCOPES = ['uncommitted', 'staged', 'branch', 'all-changes'] as const;
export type GitDiffScope = (typeof GIT_DIFF_SCOPES)[number];

/** Number of lines by path; null for a binary file. Unreadable files are missing. */
export type UntrackedLineCounts = Record<string, number | null>;
/** Maximum number of files per request. */
export const MAX_UNTRACKED_PATHS = 5000;

/** Used as the base of a branch if git finds none. */
export const FALLBACK_MERGE_BASE = 'HEAD~';

/** Git's output is decoded as UTF-8. Bytes that aren't valid UTF-8 become this character. */
export const REPLACEMENT_CHARACTER = '\uFFFD';

/** Appended to output of git that was truncated because of its length. */
export const GIT_OUTPUT_CUT_MARK = '\n[truncated]\n';

export interface GitLogEntry {
  /** Abbreviated hash. */
  hash: string;
  message: string;
  author: string;
  /** Relative time in git's words, such as "3 days ago". */
  time: string;
}

export interface BranchDrift {
  ahead: number;
  behind: number;
  /** The upstream branch no longer exists. */
  gone?: true;
}

export interface BranchesInfo {
  /** "HEAD" if no branch is checked out. */
  current: string;
  detached: boolean;
  /** Sorted by their newest commit, most recent first. The same applies to `remoteBranches`. */
  branches: string[];
  upstreamByBranch: Record<string, string>;
  driftByBranch: Record<string, BranchDrift>;
  remoteBranches: string[];
}

export type GitMutationResult = { ok: true } | { ok: false; stderr: string };

/** Work that would be lost if a session's worktree were deleted. */
export interface WorktreeDirt {
  sessionId: string;
  /** Number of changed and untracked files. */
  dirtyFiles: number;
  /** Number of commits that exist only in this worktree. */
  unpushedCommits: number;
  /** False if git can't count everything, so that more may be lost. */
  hasUpstream: boolean;
}

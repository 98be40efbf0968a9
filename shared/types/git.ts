// What git says of a folder, as both halves pass it on. Every path is relative to the folder that was asked about.

export interface RepoInfo {
  isRepo: boolean;
  /** "HEAD" while no branch is checked out; empty outside a repository. */
  branch: string;
  /** Where in its repository the folder lies, such as "packages/app/"; empty at the top. */
  prefix: string;
}

/** Both letters are those of git's short status; an untracked file has "?" twice. */
export interface GitFileStatus {
  /** Of a renamed file "old -> new". */
  path: string;
  index: string;
  working: string;
}

export const GIT_DIFF_SCOPES = ['uncommitted', 'staged', 'branch', 'all-changes'] as const;
export type GitDiffScope = (typeof GIT_DIFF_SCOPES)[number];

/** By path; null for a binary file. What cannot be read is absent. */
export type UntrackedLineCounts = Record<string, number | null>;
/** So many files are counted at a time. */
export const MAX_UNTRACKED_PATHS = 5000;

/** The base of a branch when git finds none. */
export const FALLBACK_MERGE_BASE = 'HEAD~';

/** Ends every text of git that was too long to be kept whole. */
export const GIT_OUTPUT_CUT_MARK = '\n[truncated]\n';

export interface GitLogEntry {
  /** Abbreviated. */
  hash: string;
  message: string;
  author: string;
  /** As git words it: "3 days ago". */
  time: string;
}

export interface BranchDrift {
  ahead: number;
  behind: number;
  /** The branch that it followed no longer exists. */
  gone?: true;
}

export interface BranchesInfo {
  /** "HEAD" while no branch is checked out. */
  current: string;
  detached: boolean;
  /** The one with the newest commit first, here and among the remote ones. */
  branches: string[];
  upstreamByBranch: Record<string, string>;
  driftByBranch: Record<string, BranchDrift>;
  remoteBranches: string[];
}

export type GitMutationResult = { ok: true } | { ok: false; stderr: string };

/** What deleting a session's worktree would destroy. */
export interface WorktreeDirt {
  sessionId: string;
  /** Changed and untracked. */
  dirtyFiles: number;
  /** 0 without an upstream: nobody can tell. */
  unpushedCommits: number;
  hasUpstream: boolean;
}

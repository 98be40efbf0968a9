// Names of git branches, tags and remote branches. They come from the page and become arguments of git commands.
import { z } from 'zod';
import type { BranchesInfo } from '@/shared/types/git';

/** Prefix of the refs for branches of the remote `origin`. */
export const ORIGIN_REF_PREFIX = 'refs/remotes/origin/';

/** The ref for whatever is checked out, whether it is a branch or not. */
export const CHECKED_OUT = 'HEAD';

/** The base of a session whose folder had no commits when it began. No branch can have this name. */
export const BEFORE_FIRST_COMMIT = 'before the first commit';

const FORBIDDEN = /[\x00-\x20\x7f~^:?*[\\]|\.\.|@\{|\/\/|^[-/]|[/.]$|^@$/;

/** Whether git accepts the name, and no command mistakes it for an option. */
export const isGitRef = (name: string): boolean =>
  name !== '' &&
  !FORBIDDEN.test(name) &&
  name.split('/').every((part) => !part.startsWith('.') && !part.endsWith('.lock'));

/** The ref that a session starts from; empty if there is none. */
export const baseRefSchema = z
  .string()
  .refine((name) => name === '' || isGitRef(name), { message: 'not a valid git ref' });

/** Splits a name such as "origin/main". Only git knows whether that remote exists. */
export function parseRemoteRef(ref: string): { remote: string; branch: string } | null {
  const slash = ref.indexOf('/');
  return slash > 0 && slash < ref.length - 1 ? { remote: ref.slice(0, slash), branch: ref.slice(slash + 1) } : null;
}

/**
 * Returns the ref that a worktree on the branch starts from: the remote branch that it tracks, if that has the same name
 * and all its commits, or else the branch itself. After `git switch -c fix upstream/main`, "fix" tracks "upstream/main",
 * but is another branch.
 */
export function worktreeStart(known: BranchesInfo, branch: string): string {
  // A branch can also track a local one.
  const upstream = known.remoteBranches.find((name) => name === known.upstreamByBranch[branch]) ?? '';
  return parseRemoteRef(upstream)?.branch === branch && !known.driftByBranch[branch]?.ahead ? upstream : branch;
}

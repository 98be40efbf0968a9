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

/** For each upstream branch, the local branch that tracks it: the one with the same name, or else the first one. */
export function localBranchesByUpstream({
  branches,
  upstreamByBranch,
}: Pick<BranchesInfo, 'branches' | 'upstreamByBranch'>): Map<string, string> {
  const locals = new Map<string, string>();
  for (const name of branches) {
    const upstream = Object.hasOwn(upstreamByBranch, name) ? upstreamByBranch[name] : undefined;
    if (upstream && (!locals.has(upstream) || parseRemoteRef(upstream)?.branch === name)) locals.set(upstream, name);
  }
  return locals;
}

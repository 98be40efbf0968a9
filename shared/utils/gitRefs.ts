// Names of git branches, tags and remote branches, as they come from the page and go to git's command line.
import { z } from 'zod';
import type { BranchesInfo } from '@/shared/types/git';

/** What git knows of the branches on origin. */
export const ORIGIN_REF_PREFIX = 'refs/remotes/origin/';

const FORBIDDEN = /[\x00-\x20\x7f~^:?*[\\]|\.\.|@\{|\/\/|^[-/]|[/.]$|^@$/;

/** A name that git accepts, and that no command takes for an option. */
export const isGitRef = (name: string): boolean =>
  name !== '' &&
  !FORBIDDEN.test(name) &&
  name.split('/').every((part) => !part.startsWith('.') && !part.endsWith('.lock'));

/** The ref that a session starts from; empty for none. */
export const baseRefSchema = z
  .string()
  .refine((name) => name === '' || isGitRef(name), { message: 'not a valid git ref' });

/** The parts of a name such as "origin/main". Whether there is such a remote, only git can tell. */
export function parseRemoteRef(ref: string): { remote: string; branch: string } | null {
  const slash = ref.indexOf('/');
  return slash > 0 && slash < ref.length - 1 ? { remote: ref.slice(0, slash), branch: ref.slice(slash + 1) } : null;
}

/** For each remote branch that is followed, the local one that stands for it: that of its own name, or else the first. */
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

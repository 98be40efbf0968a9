import { expect, it } from 'vitest';
import type { BranchesInfo } from '@/shared/types/git';
import { buildBranchLists, buildMechanicsMessage, buildRemoteMechanicsMessage } from './branches';

const reply: BranchesInfo = {
  current: 'main',
  detached: false,
  branches: ['main-copy', 'main', 'fix', 'feature', 'on-main', 'constructor'],
  // The last one follows a local branch.
  upstreamByBranch: { 'main-copy': 'origin/main', main: 'origin/main', fix: 'origin/bug-7', 'on-main': 'main' },
  driftByBranch: { fix: { ahead: 2, behind: 0 } },
  remoteBranches: ['origin/main', 'origin/bug-7', 'origin/release/1'],
};
const { options, current } = buildBranchLists(reply);

it('lists each remote branch only once, and starts from the remote version of a local branch', () => {
  expect(current).toBe('origin/main');
  expect(options.map(({ id, label }) => `${label}: ${id}`)).toEqual([
    'main-copy: main-copy',
    'main: origin/main',
    'fix: origin/bug-7',
    'feature: feature',
    'on-main: on-main',
    'constructor: constructor',
    'origin/release/1: origin/release/1',
  ]);
  expect(options.filter(({ drift }) => drift).map(({ label }) => label)).toEqual(['fix']);
  expect(buildBranchLists({ ...reply, current: '' }).current).toBe('HEAD');
});

const worktree = (start: string) =>
  `Starts from ${start}. A worktree is created at that commit; your project folder stays untouched.`;
const checkedOut = (label: string) =>
  `${label} is checked out in your project folder, and fast-forwarded to the latest remote version when cleanly possible. Unpushed local commits are kept.`;
const created = (name: string, ref: string) =>
  `A local ${name} branch is created from ${ref} and checked out in your project folder.`;

it.each([
  ['origin/main', worktree('origin/main, fetched fresh'), checkedOut('main')],
  ['origin/bug-7', worktree('origin/bug-7, fetched fresh'), checkedOut('fix')],
  ['main-copy', worktree('your local main-copy'), checkedOut('main-copy')],
  ['origin/release/1', worktree('origin/release/1, fetched fresh'), created('release/1', 'origin/release/1')],
  ['gone', worktree('your local gone'), checkedOut('gone')],
  [
    'HEAD',
    worktree('the commit that is checked out in your project folder'),
    'The session runs on whatever is currently checked out in your project folder.',
  ],
  ['origin/gone', worktree('origin/gone, fetched fresh'), created('gone', 'origin/gone')],
])('explains what happens with %s', (ref, withWorktree, without) => {
  expect(buildMechanicsMessage(options, ref, true)).toBe(withWorktree);
  expect(buildMechanicsMessage(options, ref, false)).toBe(without);
});

it.each([
  ['origin/bug-7', 'origin/bug-7'],
  ['feature', 'origin/feature'],
  ['fix/price', 'origin/fix/price'],
  ['HEAD', "origin's default branch"],
])('says that a remote session from %s starts from %s', (ref, start) => {
  expect(buildRemoteMechanicsMessage(ref)).toBe(worktree(`${start}, fetched fresh`));
});

import { expect, it } from 'vitest';
import type { BranchesInfo } from '@/shared/types/git';
import { buildBranchLists, buildMechanicsMessage, buildRemoteMechanicsMessage } from './branches';

const reply: BranchesInfo = {
  current: 'main',
  detached: false,
  branches: ['main-copy', 'main', 'fix', 'feature', 'on-main', 'constructor', 'unpushed', 'team/pushed', 'pushed'],
  upstreamByBranch: {
    'main-copy': 'origin/main',
    main: 'origin/main',
    fix: 'origin/bug-7',
    'on-main': 'main',
    unpushed: 'origin/unpushed',
    'team/pushed': 'origin/team/pushed',
    // This branch tracks the local one.
    pushed: 'team/pushed',
  },
  driftByBranch: { main: { ahead: 0, behind: 3 }, unpushed: { ahead: 1, behind: 1 } },
  remoteBranches: ['origin/main', 'origin/bug-7', 'origin/release/1', 'origin/unpushed', 'origin/team/pushed'],
};
const { options, current } = buildBranchLists(reply);

it('starts from the remote version of a local branch, but only if that contains all its commits', () => {
  expect(current).toBe('main');
  expect(options.map(({ id, start }) => `${id}: ${start}`)).toEqual([
    'main-copy: main-copy',
    'main: origin/main',
    'fix: fix',
    'feature: feature',
    'on-main: on-main',
    'constructor: constructor',
    'unpushed: unpushed',
    'team/pushed: origin/team/pushed',
    'pushed: pushed',
    'origin/bug-7: origin/bug-7',
    'origin/release/1: origin/release/1',
    'origin/unpushed: origin/unpushed',
  ]);
  expect(options.filter(({ drift }) => drift).map(({ label }) => label)).toEqual(['main', 'unpushed']);
  expect(buildBranchLists({ ...reply, current: '' }).current).toBe('HEAD');
});

const worktree = (start: string) =>
  `Starts from ${start}. A worktree is created at that commit; your project folder stays untouched.`;
const checkedOut = (label: string) =>
  `${label} is checked out in your project folder, and fast-forwarded to the latest remote version when cleanly possible. Unpushed local commits are kept.`;
const created = (name: string, ref: string) =>
  `A local ${name} branch is created from ${ref} and checked out in your project folder.`;

it.each([
  ['main', worktree('origin/main, fetched fresh'), checkedOut('main')],
  ['team/pushed', worktree('origin/team/pushed, fetched fresh'), checkedOut('team/pushed')],
  ['origin/bug-7', worktree('origin/bug-7, fetched fresh'), created('bug-7', 'origin/bug-7')],
  ['fix', worktree('your local fix'), checkedOut('fix')],
  ['origin/unpushed', worktree('origin/unpushed, fetched fresh'), checkedOut('unpushed')],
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

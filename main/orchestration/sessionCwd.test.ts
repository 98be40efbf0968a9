// Checks the choice of a session's folder, with real repositories.
import fs from 'node:fs';
import path from 'node:path';
import { beforeEach, describe, expect, it } from 'vitest';
import { GitService } from '@/main/workspace/git/gitService';
import { runGitStrict } from '@/main/workspace/git/runGit';
import { WorktreeService } from '@/main/workspace/worktrees/worktreeService';
import type { Project } from '@/shared/types/project';
import type { SessionMeta } from '@/shared/types/session';
import { BEFORE_FIRST_COMMIT } from '@/shared/utils/gitRefs';
import { useGitRepository } from '@/test/support/gitRepository';
import { type SessionContext, SessionCwdResolver } from './sessionCwd';

const { dir, root, git, write, commit } = useGitRepository();
let resolver: SessionCwdResolver;
let working: SessionMeta[];

const inDir = (...names: string[]) => path.join(dir(), ...names);
const session = (fields: Partial<SessionContext>): SessionContext => ({
  id: 's1',
  scope: 'code',
  projectId: 'repo',
  baseRef: 'main',
  ...fields,
});

beforeEach(async () => {
  write('a.txt', 'one');
  await commit('One');
  fs.mkdirSync(inDir('plain'));
  await git('init', '--quiet', inDir('new'));
  const project = (id: string, folderPath: string, isDefault = false) => ({ id, name: id, folderPath, isDefault });
  const projects = [
    project('repo', root()),
    project('plain', inDir('plain')),
    project('new', inDir('new')),
    project('away', inDir('away')),
    project('landing', path.join(root(), 'landing')),
    project('own', root(), true),
    project('bare', ' '),
  ] as Project[];
  const gitService = new GitService();
  working = [];
  resolver = new SessionCwdResolver({
    projectStore: { listProjects: async () => projects },
    gitService,
    worktreeService: new WorktreeService({ worktreesRoot: inDir('worktrees'), gitService }),
    scratchDir: (id) => inDir('workdirs', id),
    workingSessions: () => working,
    homeDir: () => inDir('home'),
  });
});

it.each<[string, Partial<SessionContext>, predicted: string, resolved: string, isWorktree: boolean, baseRef?: string]>([
  ['stays the same if it is already chosen', { cwd: '/kept', isWorktree: true }, '/kept', '/kept', true],
  ['is the home folder for a chat', { scope: 'chat', isWorktree: true }, 'home', 'home', false],
  ['is the home folder in the default project', { projectId: 'own' }, 'home', 'home', false],
  ['is private without a project', { projectId: 'gone' }, 'workdirs/s1', 'workdirs/s1', false, BEFORE_FIRST_COMMIT],
  [
    'is private in a project without a folder',
    { projectId: 'bare' },
    'workdirs/s1',
    'workdirs/s1',
    false,
    BEFORE_FIRST_COMMIT,
  ],
  [
    "is the project's folder if it has no repository",
    { projectId: 'plain', isWorktree: true },
    'plain',
    'plain',
    false,
    BEFORE_FIRST_COMMIT,
  ],
  [
    "is the project's folder if there are no commits yet",
    { projectId: 'new', baseRef: 'HEAD' },
    'new',
    'new',
    false,
    BEFORE_FIRST_COMMIT,
  ],
  ["is the user's checkout if the session uses no worktree", { isWorktree: false, baseRef: '' }, 'repo', 'repo', false],
  ['is a worktree otherwise', {}, 'repo', 'worktrees/repo/s1', true, expect.any(String)],
])('the folder %s', async (_name, fields, predicted, resolved, isWorktree, baseRef) => {
  const before = fs.readdirSync(dir());
  expect(await resolver.predictCwd(session(fields))).toBe(path.resolve(dir(), predicted));
  expect(fs.readdirSync(dir())).toEqual(before);
  const { cwd, ...folder } = await resolver.resolve(session(fields));
  // The name of the folder that contains a repository's worktrees ends with a hash.
  expect(cwd.replace(/-[\da-f]{12}\//, '/')).toBe(path.resolve(dir(), resolved));
  expect(folder).toEqual({ isWorktree, baseRef });
});

it('counts no earlier commits if the private folder is inside a repository', async () => {
  await runGitStrict(dir(), ['init', '--quiet']);
  await runGitStrict(dir(), ['commit', '--quiet', '--allow-empty', '--message', 'Settings']);
  const head = (await runGitStrict(dir(), ['rev-parse', 'HEAD'])).trim();
  expect(await resolver.resolve(session({ projectId: 'gone' }))).toMatchObject({ baseRef: head });
});

it("is the project's folder until its branch contains it, and then a worktree", async () => {
  const start = () => resolver.resolve(session({ projectId: 'landing' }));
  write('landing/index.html', 'Hello');
  const baseRef = (await git('rev-parse', 'HEAD')).trim();
  expect(await start()).toEqual({ cwd: path.join(root(), 'landing'), isWorktree: false, baseRef });
  await commit('Landing');
  expect(await start()).toMatchObject({ isWorktree: true });
});

it('reports why a folder cannot be used', async () => {
  const outcome = (fields: Partial<SessionContext>) => resolver.resolve(session(fields));
  await expect(outcome({ projectId: 'away' })).rejects.toThrow(`missing: ${inDir('away')}`);
  await expect(outcome({ baseRef: 'no-such' })).rejects.toMatchObject({ code: 'GIT_WORKTREE' });
  await expect(outcome({ isWorktree: false, baseRef: '--orphan' })).rejects.toMatchObject({
    code: 'GIT_CHECKOUT',
    message: 'invalid base ref "--orphan"',
  });
});

it("works in a repository that git can't open only if the session needs neither a worktree nor a branch", async () => {
  write('.git/HEAD', '');
  await expect(resolver.resolve(session({}))).rejects.toMatchObject({ code: 'GIT_WORKTREE' });
  await expect(resolver.resolve(session({ isWorktree: false }))).rejects.toMatchObject({ code: 'GIT_WORKTREE' });
  const folder = { cwd: root(), isWorktree: false };
  expect(await resolver.resolve(session({ isWorktree: false, baseRef: '' }))).toEqual(folder);
});

describe("in the user's checkout", () => {
  const checkOut = (baseRef: string) => resolver.resolve(session({ isWorktree: false, baseRef }));
  /** Returns the branch that is checked out, and the title of its last commit. */
  const state = async () => [
    (await git('branch', '--show-current')).trim(),
    (await git('log', '-1', '--format=%s')).trim(),
  ];

  /** Adds a commit to a branch of the remote, as another person would. */
  async function pushElsewhere(branch: string): Promise<void> {
    const other = inDir('other');
    if (!fs.existsSync(other)) await runGitStrict(dir(), ['clone', '--quiet', inDir('origin.git'), other]);
    await runGitStrict(other, ['checkout', '--quiet', branch]);
    await runGitStrict(other, ['commit', '--quiet', '--allow-empty', '--message', `Theirs on ${branch}`]);
    await runGitStrict(other, ['push', '--quiet']);
    await git('fetch', '--quiet');
  }

  beforeEach(async () => {
    await runGitStrict(dir(), ['clone', '--quiet', '--bare', root(), inDir('origin.git')]);
    await git('remote', 'add', 'origin', inDir('origin.git'));
    for (const branch of ['bug-7', 'theirs']) await git('push', '--quiet', 'origin', `main:refs/heads/${branch}`);
    await git('fetch', '--quiet');
    await git('branch', '--track', 'fix', 'origin/bug-7');
  });

  it('checks out the local branch with the same name that tracks a remote one', async () => {
    await checkOut('origin/theirs');
    await git('commit', '--quiet', '--allow-empty', '--message', 'Mine');
    await git('checkout', '--quiet', 'main');
    await checkOut('origin/theirs');
    expect(await state()).toEqual(['theirs', 'Mine']);
    await checkOut('origin/bug-7');
    expect(await state()).toEqual(['bug-7', 'One']);
  });

  it("doesn't take a local branch that only has the same name for the chosen one", async () => {
    await git('branch', '--set-upstream-to=origin/main', 'main');
    await git('branch', '--no-track', 'theirs');
    await git('remote', 'add', 'upstream', inDir('origin.git'));
    await git('fetch', '--quiet', 'upstream');
    await git('checkout', '--quiet', 'fix');
    await expect(checkOut('upstream/main')).rejects.toThrow("Your local branch “main” doesn't follow upstream/main.");
    await expect(checkOut('origin/theirs')).rejects.toThrow("Your local branch “theirs” doesn't follow");
    expect(await state()).toEqual(['fix', 'One']);
  });

  it('creates a local branch for an untracked remote one, even if a tag and another remote use the same name', async () => {
    await git('tag', 'theirs');
    await git('remote', 'add', 'fork', inDir('origin.git'));
    await git('fetch', '--quiet', 'fork');
    await checkOut('origin/theirs');
    expect(await state()).toEqual(['theirs', 'One']);
    expect((await git('rev-parse', '--abbrev-ref', '@{upstream}')).trim()).toBe('origin/theirs');
  });

  it('fast-forwards a branch that is only behind, and leaves one with its own commits unchanged', async () => {
    await pushElsewhere('bug-7');
    await checkOut('fix');
    expect(await state()).toEqual(['fix', 'Theirs on bug-7']);
    await git('commit', '--quiet', '--allow-empty', '--message', 'Mine');
    await pushElsewhere('bug-7');
    await checkOut('fix');
    expect(await state()).toEqual(['fix', 'Mine']);
  });

  it('keeps the checked-out branch and records it if the user has not picked one', async () => {
    await git('checkout', '--quiet', 'fix');
    await pushElsewhere('bug-7');
    expect(await checkOut('HEAD')).toMatchObject({ baseRef: 'origin/bug-7' });
    expect(await state()).toEqual(['fix', 'Theirs on bug-7']);
  });

  it('records the commit that the session starts from if the branch has no upstream, or if there is no branch', async () => {
    const baseRef = (await git('rev-parse', 'HEAD')).trim();
    for (const ref of ['HEAD', 'main']) expect(await checkOut(ref)).toMatchObject({ baseRef });
    await git('checkout', '--quiet', '--detach');
    expect(await checkOut('HEAD')).toMatchObject({ baseRef });
    expect(await resolver.resolve(session({ baseRef: 'HEAD' }))).toMatchObject({ isWorktree: true, baseRef });
  });

  it("starts a worktree from the remote's newest commit, unless a local one is missing there", async () => {
    const start = async (id: string) => {
      const { cwd, baseRef } = await resolver.resolve(session({ id, baseRef: 'theirs' }));
      return [baseRef, (await runGitStrict(cwd, ['log', '-1', '--format=%s'])).trim()];
    };
    await checkOut('origin/theirs');
    await pushElsewhere('theirs');
    expect(await start('s1')).toEqual(['origin/theirs', 'Theirs on theirs']);
    await git('commit', '--quiet', '--allow-empty', '--message', 'Mine');
    expect(await start('s2')).toEqual([(await git('rev-parse', 'theirs')).trim(), 'Mine']);
  });

  it('keeps the branch while the agent of another session works there', async () => {
    const work = (cwd: string) => void (working = [{ title: 'Prices', cwd } as SessionMeta]);
    write('web/a.txt', '');
    fs.symlinkSync(path.join(root(), 'web'), inDir('link'));
    work(inDir('link'));
    await expect(checkOut('fix')).rejects.toThrow('“Prices” is working on another branch in this folder.');
    await checkOut('main');
    expect(await state()).toEqual(['main', 'One']);
    await git('worktree', 'add', '--quiet', '--detach', inDir('worktree'));
    work(inDir('worktree'));
    await checkOut('fix');
    expect(await state()).toEqual(['fix', 'One']);
  });

  it('changes nothing without a branch, or if uncommitted changes are in the way', async () => {
    await git('checkout', '--quiet', 'fix');
    write('a.txt', 'two');
    await commit('Two');
    await git('checkout', '--quiet', 'main');
    write('a.txt', 'unsaved');
    await checkOut('');
    await expect(checkOut('fix')).rejects.toMatchObject({
      code: 'GIT_CHECKOUT',
      message: expect.stringContaining('would be overwritten by checkout'),
    });
    expect(await git('status', '--short', '--branch')).toBe('## main\n M a.txt\n');
    expect(fs.readFileSync(path.join(root(), 'a.txt'), 'utf8')).toBe('unsaved');
  });
});

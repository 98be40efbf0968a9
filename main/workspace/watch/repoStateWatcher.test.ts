import fs from 'node:fs';
import path from 'node:path';
import { setTimeout } from 'node:timers/promises';
import { afterEach, beforeEach, expect, it } from 'vitest';
import { useGitRepository } from '@/test/support/gitRepository';
import { RepoStateWatcher } from './repoStateWatcher';

const { dir, root, git } = useGitRepository();
/** The folders of all reports. */
let reports: string[];
let watcher: RepoStateWatcher;

beforeEach(async () => {
  reports = [];
  watcher = new RepoStateWatcher((event) => void (event.type === 'repoStateChanged' && reports.push(event.cwd)));
  await git('commit', '--allow-empty', '--message=first');
});
afterEach(() => watcher.disposeAll());

async function expectReport(...command: string[]): Promise<void> {
  const before = reports.length;
  await git(...command);
  await expect.poll(() => reports.length, { message: command.join(' ') }).toBeGreaterThan(before);
}

it('reports commits, checkouts, `git add`, fetches and branches, even to a folder inside a worktree', async () => {
  const worktree = path.join(dir(), 'worktree');
  const folder = path.join(worktree, 'packages');
  await git('worktree', 'add', worktree);
  fs.mkdirSync(folder);
  fs.writeFileSync(path.join(folder, 'a.ts'), 'new');
  watcher.watch(folder);
  await expect.poll(() => reports).toEqual([folder]);
  await expectReport('commit', '--allow-empty', '--message=in the main checkout');
  await expectReport('-C', worktree, 'checkout', '--detach');
  await expectReport('-C', worktree, 'add', '--all');
  await expectReport('-C', worktree, 'fetch', root(), 'main');
  await expectReport('branch', 'feature/one');
  await expectReport('branch', '--move', 'feature/one', 'feature/two');
  await git('pack-refs', '--all');
  await expectReport('branch', '--delete', 'feature/two');
});

it('reports nothing if a command changes only other files of the repository', async () => {
  watcher.watch(root());
  await expect.poll(() => reports).toEqual([root()]);
  for (const command of ['status', 'pack-refs --all', 'tag v1', 'update-ref refs/tool/one HEAD']) {
    await git(...command.split(' '));
    // Longer than the watcher waits, so that it would report each command by itself.
    await setTimeout(300);
  }
  await expectReport('branch', 'last');
  expect(reports).toHaveLength(2);
});

it('finds a new repository inside the one that was watched', async () => {
  const folder = path.join(root(), 'app');
  fs.mkdirSync(folder);
  watcher.watch(folder);
  await expect.poll(() => reports.length).toBe(1);
  await git('-C', folder, 'init', '--quiet');
  watcher.lookAgain(folder);
  await expect.poll(() => reports.length).toBe(2);
  await expectReport('-C', folder, 'commit', '--allow-empty', '--message=inner');
});

it("reports branches in git's newer format", async ({ skip }) => {
  const repository = path.join(dir(), 'newer');
  const isSupported = await git('init', '--quiet', '--ref-format=reftable', repository).then(
    () => true,
    () => false,
  );
  skip(!isSupported, 'This git is too old.');
  watcher.watch(repository);
  await expect.poll(() => reports.length).toBe(1);
  await expectReport('-C', repository, 'commit', '--allow-empty', '--message=first');
  await expectReport('-C', repository, 'branch', 'feature/one');
  await expectReport('-C', repository, 'checkout', '--detach');
  await expectReport('-C', repository, 'commit', '--allow-empty', '--message=second');
  await expectReport('-C', repository, 'reset', '--soft', 'HEAD~1');
});

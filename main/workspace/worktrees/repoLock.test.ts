import fs from 'node:fs';
import path from 'node:path';
import { expect, it } from 'vitest';
import { useGitRepository } from '@/test/support/gitRepository';
import { withRepoLock } from './repoLock';

const { dir, root, write, commit, git } = useGitRepository();

it('lets only one caller at a time work on a repository, whichever of its folders they use', async () => {
  write('src/a.txt', '');
  await commit('first');
  const worktree = path.join(dir(), 'worktree');
  await git('worktree', 'add', '--quiet', worktree);
  const linked = path.join(dir(), 'linked');
  fs.symlinkSync(path.join(root(), 'src'), linked);
  const lock = path.join(root(), '.git/vexel-task-worktree-setup.lock');
  let working = 0;
  const work = async () => {
    working++;
    await expect.poll(() => fs.readFileSync(lock, 'utf8')).toMatch(/^\d{13}$/);
    expect(working).toBe(1);
    working--;
  };
  const folders = [root(), path.join(root(), 'src'), worktree, linked];
  await Promise.all(folders.map((folder) => withRepoLock(folder, work)));
  await expect(withRepoLock(root(), () => Promise.reject(new Error('failed')))).rejects.toThrow('failed');
  expect(fs.existsSync(lock)).toBe(false);

  // A process that was killed leaves its lock behind. A running one renews its lock.
  const before = Date.now() / 1000 - 15;
  const age = () => fs.utimesSync(lock, before, before);
  fs.writeFileSync(lock, '');
  age();
  await withRepoLock(root(), work);
  await withRepoLock(root(), async () => {
    age();
    await expect.poll(() => fs.statSync(lock).mtimeMs / 1000).toBeGreaterThan(before + 1);
  });
  await expect(withRepoLock(dir(), work)).rejects.toThrow(
    `unable to resolve git common dir for ${dir()}: fatal: not a git repository`,
  );
});

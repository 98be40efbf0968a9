import fs from 'node:fs';
import path from 'node:path';
import { afterEach, beforeEach, describe, expect, it } from 'vitest';
import type { MainEvent } from '@/bridge/events';
import { useGitRepository } from '@/test/support/gitRepository';
import { FileWatcher } from './fileWatcher';
import { drainPendingUnsubscribes } from './nativeWatch';
import { RepoStateWatcher } from './repoStateWatcher';

// Real folders, and the system's own watch of them.
const { dir: tempDir, root, git } = useGitRepository();
let events: MainEvent[] = [];
let files: FileWatcher;
let repositories: RepoStateWatcher;

beforeEach(() => {
  events = [];
  const emit = (event: MainEvent) => void events.push(event);
  files = new FileWatcher({ emit, ownFolders: [path.join(tempDir(), 'data')] });
  repositories = new RepoStateWatcher({ emit });
});

afterEach(async () => {
  files.disposeAll();
  repositories.disposeAll();
  await drainPendingUnsubscribes(10_000);
});

const write = (...names: string[]) => {
  const file = path.join(tempDir(), ...names);
  fs.mkdirSync(path.dirname(file), { recursive: true });
  fs.writeFileSync(file, `${Math.random()}`);
};

/** Makes the change until it is told: a watch takes its time to begin, and nobody hears when it has. */
async function toldOf(change: () => unknown, told: () => boolean): Promise<void> {
  await expect
    .poll(
      async () => {
        await change();
        return told();
      },
      // Longer than a burst, which is told when it is over.
      { interval: 500 },
    )
    .toBe(true);
}

const toldFiles = (cwd: string) =>
  events.flatMap((event) => (event.type === 'filesChanged' && event.cwd === cwd ? (event.paths ?? ['*']) : []));

describe('the files of a folder', () => {
  it('are told by their paths in the folder as the page names it, though it is a link', async () => {
    fs.mkdirSync(path.join(tempDir(), 'real'));
    const cwd = path.join(tempDir(), 'link');
    fs.symlinkSync('real', cwd);
    files.watch(cwd);
    await toldOf(
      () => write('real', 'src', 'a.ts'),
      () => toldFiles(cwd).includes(path.join('src', 'a.ts')),
    );
  });

  it('are told of in folders that came all at once', async () => {
    const cwd = tempDir();
    files.watch(cwd);
    await toldOf(
      () => write('first'),
      () => toldFiles(cwd).includes('first'),
    );
    write('a', 'b', 'c', 'deep.ts');
    await expect.poll(() => toldFiles(cwd)).toContain('*');
    await toldOf(
      () => write('a', 'b', 'c', 'deep.ts'),
      () => toldFiles(cwd).includes(path.join('a', 'b', 'c', 'deep.ts')),
    );
  });

  it('are told of although a folder was moved away and deleted there, which the service stumbles over', async () => {
    const cwd = path.join(tempDir(), 'project');
    fs.mkdirSync(path.join(cwd, 'old', 'inner', 'most'), { recursive: true });
    files.watch(cwd);
    await toldOf(
      () => write('project', 'first'),
      () => toldFiles(cwd).includes('first'),
    );
    fs.renameSync(path.join(cwd, 'old'), path.join(tempDir(), 'away'));
    await expect.poll(() => toldFiles(cwd)).toContain('old');
    fs.rmSync(path.join(tempDir(), 'away'), { recursive: true });
    write('project', 'a', 'b', 'deep.ts');
    await expect.poll(() => toldFiles(cwd)).toContain('*');
    await toldOf(
      () => write('project', 'a', 'b', 'deep.ts'),
      () => toldFiles(cwd).includes(path.join('a', 'b', 'deep.ts')),
    );
  });

  it('are not told of in dependencies and the own data, unless the watched folder lies there', async () => {
    const inside = path.join(tempDir(), 'data', 'worktrees', 'one');
    fs.mkdirSync(inside, { recursive: true });
    files.watch(tempDir());
    files.watch(inside);
    await toldOf(
      () => {
        write('data', 'logs', 'main.log');
        write('node_modules', 'pkg', 'index.js');
        write('data', 'worktrees', 'one', 'a.ts');
        write('last');
      },
      () => toldFiles(tempDir()).includes('last') && toldFiles(inside).includes('a.ts'),
    );
    expect(toldFiles(tempDir()).filter((file) => /main\.log|index\.js|a\.ts/.test(file))).toEqual([]);
  });

  it('are told of again in a folder that was removed and made anew', async () => {
    const cwd = path.join(tempDir(), 'project');
    fs.mkdirSync(cwd);
    files.watch(cwd);
    await toldOf(
      () => write('project', 'old'),
      () => toldFiles(cwd).includes('old'),
    );
    fs.rmSync(cwd, { recursive: true });
    fs.mkdirSync(cwd);
    await toldOf(
      () => write('project', 'new'),
      () => toldFiles(cwd).includes('new'),
    );
  });
});

describe('the state of a repository', () => {
  const told = (cwd: string) => events.filter((event) => event.type === 'repoStateChanged' && event.cwd === cwd).length;

  it('is told when a commit, another branch or a fetch comes, also to a worktree', async () => {
    const worktree = path.join(tempDir(), 'worktree');
    await git('commit', '--allow-empty', '--message=first');
    await git('worktree', 'add', worktree);
    repositories.watch(root());
    repositories.watch(worktree);
    await toldOf(
      () => git('commit', '--allow-empty', '--message=more'),
      () => told(root()) > 0 && told(worktree) > 0,
    );
    for (const change of [
      ['checkout', '--detach'],
      ['fetch', root(), 'main'],
    ]) {
      const before = told(worktree);
      await git('-C', worktree, ...change);
      await expect.poll(() => told(worktree)).toBeGreaterThan(before);
    }
  });
});

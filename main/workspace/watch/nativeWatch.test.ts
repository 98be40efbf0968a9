import fs from 'node:fs';
import path from 'node:path';
import { afterEach, beforeEach, describe, expect, it } from 'vitest';
import type { MainEvent } from '@/bridge/events';
import { useGitRepository } from '@/test/support/gitRepository';
import { FileWatcher } from './fileWatcher';
import { drainPendingUnsubscribes } from './nativeWatch';
import { RepoStateWatcher } from './repoStateWatcher';

// These tests use real folders and the system's own watch.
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

/** Repeats the change until it is reported, because a watch takes time to start and doesn't say when it has. */
async function changeUntilReported(change: () => unknown, isReported: () => boolean): Promise<void> {
  await expect
    .poll(
      async () => {
        await change();
        return isReported();
      },
      // Longer than the debounce time, because a burst is reported when it ends.
      { interval: 500 },
    )
    .toBe(true);
}

const reportedFiles = (cwd: string) =>
  events.flatMap((event) => (event.type === 'filesChanged' && event.cwd === cwd ? (event.paths ?? ['*']) : []));

describe('the files of a folder', () => {
  it('are reported by the path that the page uses for the folder, even if it is a link', async () => {
    fs.mkdirSync(path.join(tempDir(), 'real'));
    const cwd = path.join(tempDir(), 'link');
    fs.symlinkSync('real', cwd);
    files.watch(cwd);
    await changeUntilReported(
      () => write('real', 'src', 'a.ts'),
      () => reportedFiles(cwd).includes(path.join('src', 'a.ts')),
    );
  });

  it('are not reported if they existed only for a moment, as git creates them for every `git status`', async () => {
    files.watch(tempDir());
    await changeUntilReported(
      () => write('first'),
      () => reportedFiles(tempDir()).includes('first'),
    );
    events = [];
    let rounds = 0;
    await changeUntilReported(
      () => {
        write('index.lock');
        fs.rmSync(path.join(tempDir(), 'index.lock'));
        if (++rounds > 2) write('last');
      },
      () => reportedFiles(tempDir()).includes('last'),
    );
    expect(reportedFiles(tempDir())).not.toContain('*');
  });

  it('are reported in folders that were created all at once', async () => {
    const cwd = tempDir();
    files.watch(cwd);
    await changeUntilReported(
      () => write('first'),
      () => reportedFiles(cwd).includes('first'),
    );
    write('a', 'b', 'c', 'deep.ts');
    await expect.poll(() => reportedFiles(cwd)).toContain('*');
    await changeUntilReported(
      () => write('a', 'b', 'c', 'deep.ts'),
      () => reportedFiles(cwd).includes(path.join('a', 'b', 'c', 'deep.ts')),
    );
  });

  it('are reported even after a folder was moved out and deleted, which confuses the native service', async () => {
    const cwd = path.join(tempDir(), 'project');
    fs.mkdirSync(path.join(cwd, 'old', 'inner', 'most'), { recursive: true });
    files.watch(cwd);
    await changeUntilReported(
      () => write('project', 'first'),
      () => reportedFiles(cwd).includes('first'),
    );
    fs.renameSync(path.join(cwd, 'old'), path.join(tempDir(), 'away'));
    await expect.poll(() => reportedFiles(cwd)).toContain('old');
    fs.rmSync(path.join(tempDir(), 'away'), { recursive: true });
    write('project', 'a', 'b', 'deep.ts');
    await expect.poll(() => reportedFiles(cwd)).toContain('*');
    await changeUntilReported(
      () => write('project', 'a', 'b', 'deep.ts'),
      () => reportedFiles(cwd).includes(path.join('a', 'b', 'deep.ts')),
    );
  });

  it("are not reported in dependencies and the application's data, unless the watched folder is inside", async () => {
    const inside = path.join(tempDir(), 'data', 'worktrees', 'one');
    fs.mkdirSync(inside, { recursive: true });
    files.watch(tempDir());
    files.watch(inside);
    await changeUntilReported(
      () => {
        write('data', 'logs', 'main.log');
        write('node_modules', 'pkg', 'index.js');
        write('data', 'worktrees', 'one', 'a.ts');
        write('last');
      },
      () => reportedFiles(tempDir()).includes('last') && reportedFiles(inside).includes('a.ts'),
    );
    expect(reportedFiles(tempDir()).filter((file) => /main\.log|index\.js|a\.ts/.test(file))).toEqual([]);
  });

  it('are reported again in a folder that was deleted and created again', async () => {
    const cwd = path.join(tempDir(), 'project');
    fs.mkdirSync(cwd);
    files.watch(cwd);
    await changeUntilReported(
      () => write('project', 'old'),
      () => reportedFiles(cwd).includes('old'),
    );
    fs.rmSync(cwd, { recursive: true });
    fs.mkdirSync(cwd);
    await changeUntilReported(
      () => write('project', 'new'),
      () => reportedFiles(cwd).includes('new'),
    );
  });

  it('are reported if they are behind links, by the paths that the page uses', async () => {
    const cwd = path.join(tempDir(), 'worktree');
    fs.mkdirSync(cwd);
    write('checkout', '.env');
    write('checkout', 'dist', 'assets', 'a.css');
    for (const name of ['.env', 'dist']) fs.symlinkSync(path.join(tempDir(), 'checkout', name), path.join(cwd, name));
    files.watch(cwd);
    const shown = ['.env', 'dist', path.join('dist', 'assets', 'a.css')];
    for (const name of shown) await files.followLink(cwd, name);
    // There is no pause between these changes.
    await expect
      .poll(() => {
        write('checkout', '.env');
        write('checkout', 'dist', 'new.css');
        write('checkout', 'dist', 'assets', 'a.css');
        return reportedFiles(cwd);
      })
      .toEqual(expect.arrayContaining(shown));
  });
});

describe('the state of a repository', () => {
  const reportCount = (cwd: string) =>
    events.filter((event) => event.type === 'repoStateChanged' && event.cwd === cwd).length;

  it('is reported after a commit, a checkout, `git add` or a fetch, even to a folder of a worktree', async () => {
    const worktree = path.join(tempDir(), 'worktree');
    const folder = path.join(worktree, 'packages');
    await git('commit', '--allow-empty', '--message=first');
    await git('worktree', 'add', worktree);
    write('worktree', 'packages', 'a.ts');
    repositories.watch(root());
    repositories.watch(folder);
    await changeUntilReported(
      () => git('commit', '--allow-empty', '--message=more'),
      () => reportCount(root()) > 0 && reportCount(folder) > 0,
    );
    for (const change of [
      ['checkout', '--detach'],
      ['add', '--all'],
      ['fetch', root(), 'main'],
    ]) {
      const before = reportCount(folder);
      await git('-C', worktree, ...change);
      await expect.poll(() => reportCount(folder)).toBeGreaterThan(before);
    }
  });

  it('is reported for a new repository inside the one that was watched', async () => {
    const folder = path.join(root(), 'app');
    fs.mkdirSync(folder);
    repositories.watch(folder);
    await changeUntilReported(
      () => git('commit', '--allow-empty', '--message=outer'),
      () => reportCount(folder) > 0,
    );
    await git('-C', folder, 'init', '--quiet');
    repositories.lookAgain(folder);
    const before = reportCount(folder);
    await changeUntilReported(
      () => git('-C', folder, 'commit', '--allow-empty', '--message=inner'),
      () => reportCount(folder) > before + 1,
    );
  });
});

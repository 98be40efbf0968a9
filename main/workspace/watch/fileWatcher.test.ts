import fs from 'node:fs';
import path from 'node:path';
import { afterEach, beforeEach, expect, it } from 'vitest';
import type { MainEvent } from '@/bridge/events';
import { useTempDir } from '@/test/support/tempDir';
import { FileWatcher } from './fileWatcher';

const dir = useTempDir();
const at = (...names: string[]) => path.join(dir(), ...names);
let events: MainEvent[] = [];
let watcher: FileWatcher;

beforeEach(() => {
  events = [];
  watcher = new FileWatcher((event) => void events.push(event), [at('project/data')]);
  write('project/src/inner/a.ts');
});
afterEach(() => watcher.disposeAll());

function write(file: string): void {
  fs.mkdirSync(path.dirname(at(file)), { recursive: true });
  fs.writeFileSync(at(file), `${Math.random()}`);
}

/** The paths that were reported for a folder. "*" means that anything may have changed. */
const reported = (cwd = at('project')) =>
  events.flatMap((event) => (event.type === 'filesChanged' && event.cwd === cwd ? (event.paths ?? ['*']) : []));

/** Resolves when the watch has started, which is reported because earlier changes were missed. */
async function watch(cwd = at('project')): Promise<void> {
  watcher.watch(cwd);
  await expect.poll(() => reported(cwd)).toEqual(['*']);
  events = [];
}

it.each([
  ['was created at once with everything in it', () => write('project/new/folder/b.ts'), 'new/folder/b.ts'],
  [
    'took the place of another one that was moved away',
    () => {
      write('other/inner/a.ts');
      fs.renameSync(at('project/src'), at('away'));
      fs.renameSync(at('other'), at('project/src'));
    },
    'src/inner/a.ts',
  ],
  [
    'was moved to another place, with a new folder where it was',
    () => {
      fs.renameSync(at('project/src'), at('project/lib'));
      write('project/src/inner/a.ts');
    },
    'lib/inner/a.ts',
  ],
  [
    'is the watched folder itself, and was deleted and created again',
    () => {
      fs.rmSync(at('project'), { recursive: true });
      write('project/src/inner/a.ts');
    },
    'src/inner/a.ts',
  ],
])('misses no change in a folder that %s', async (_, change, file) => {
  await watch();
  change();
  await expect.poll(reported).not.toEqual([]);
  events = [];
  write(`project/${file}`);
  await expect.poll(reported).toEqual([file]);
});

it('misses no change when so many files change next to the folder that the system drops events', async () => {
  for (const file of ['a', 'b']) write(file);
  await watch();
  // Linux keeps 16,384 events for a busy process.
  for (let count = 0; count < 10_000; count++) for (const file of ['a', 'b']) fs.chmodSync(at(file), 0o600);
  write('project/src/late.ts');
  await expect.poll(reported).not.toEqual([]);
});

it('reports what is behind links by the paths that the page uses, also after a link was changed', async () => {
  for (const build of ['build1', 'build2']) write(`checkout/${build}/assets/a.css`);
  write('checkout/.env');
  fs.symlinkSync('build1', at('checkout/dist'));
  for (const name of ['.env', 'dist']) fs.symlinkSync(at('checkout', name), at('project', name));
  write('releases/shared.css');
  write('releases/v1/a.css');
  fs.symlinkSync('../releases/v1', at('checkout/latest'));
  fs.symlinkSync('../checkout/latest/../shared.css', at('project/shared.css'));
  fs.symlinkSync('project', at('link'));
  await watch(at('link'));
  const shown = ['.env', 'dist', 'dist/assets/a.css', 'shared.css'];
  for (const name of shown) await watcher.followLink(at('link'), name);
  await expect.poll(() => reported(at('link'))).toEqual(shown);
  for (const [change, ...expected] of [
    [() => ['checkout/.env', 'checkout/build1/b.css'].forEach(write), '.env', 'dist'],
    [() => write('checkout/build1/assets/a.css'), 'dist/assets/a.css'],
    [
      () => {
        fs.rmSync(at('checkout/dist'));
        fs.symlinkSync('build2', at('checkout/dist'));
      },
      'dist',
      'dist/assets/a.css',
    ],
    [() => write('checkout/build2/assets/a.css'), 'dist/assets/a.css'],
    [() => write('releases/shared.css'), 'shared.css'],
    [() => write('project/src/inner/a.ts'), 'src/inner/a.ts'],
  ] as const) {
    events = [];
    change();
    await expect.poll(() => reported(at('link'))).toEqual(expected);
  }
});

it("leaves out dependencies and the application's data, unless the watched folder is inside", async () => {
  write('project/node_modules/pkg/index.js');
  write('project/data/worktrees/one/a.ts');
  await watch();
  await watch(at('project/data/worktrees/one'));
  for (const file of ['node_modules/pkg/index.js', 'data/worktrees/one/a.ts', 'last']) write(`project/${file}`);
  await expect.poll(() => reported(at('project/data/worktrees/one'))).toEqual(['a.ts']);
  await expect.poll(reported).toEqual(['last']);
});

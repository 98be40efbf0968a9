import fs from 'node:fs';
import path from 'node:path';
import { afterEach, beforeEach, expect, it, vi } from 'vitest';
import { useTempDir } from '@/test/support/tempDir';
import { HtmlPreviewWatcher } from './htmlPreviewWatcher';

const dir = useTempDir();
const at = (name: string) => path.join(dir(), name);
const onChange = vi.fn();
let watcher: HtmlPreviewWatcher;

beforeEach(() => {
  onChange.mockClear();
  watcher = new HtmlPreviewWatcher(async () => dir());
  for (const name of ['v1.html', 'v2.html']) fs.writeFileSync(at(name), name);
  fs.symlinkSync('v1.html', at('current.html'));
  fs.symlinkSync('current.html', at('index.html'));
});
afterEach(() => watcher.disposeAll());

it('follows a page through several links, and reports each time it was saved, replaced or deleted', async () => {
  await watcher.watchPage('vexel-file://local/s1/index.html', onChange);
  // Saved while the watch was starting.
  fs.writeFileSync(at('v1.html'), 'saved at once');
  await expect.poll(() => onChange.mock.calls.length).toBe(1);
  for (const [index, change] of [
    () => fs.writeFileSync(at('v1.html'), 'saved'),
    () => {
      fs.writeFileSync(at('new.html'), 'saved by an editor that replaces the file');
      fs.renameSync(at('new.html'), at('v1.html'));
    },
    () => {
      fs.rmSync(at('current.html'));
      fs.symlinkSync('v2.html', at('current.html'));
    },
    () => fs.writeFileSync(at('v2.html'), 'saved'),
    () => fs.rmSync(at('v2.html')),
  ].entries()) {
    change();
    await expect.poll(() => onChange.mock.calls.length).toBe(index + 2);
  }
});

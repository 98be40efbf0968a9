// Dialogs through a helper program of the desktop (a stand-in here), and answered by tests.
import { chmodSync, mkdtempSync, readFileSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterEach, beforeEach, expect, it, vi } from 'vitest';
import { DesktopDialogs } from './dialogs';
import type { ChromiumPage } from './page';

let dir: string;

beforeEach(() => {
  dir = mkdtempSync(join(tmpdir(), 'dialogs-test-'));
});
afterEach(() => {
  vi.unstubAllEnvs();
  rmSync(dir, { recursive: true });
});

it.runIf(process.platform === 'linux')(
  'asks the desktop, hands it odd names untouched and takes a cancel as no choice',
  async () => {
    writeFileSync(
      join(dir, 'zenity'),
      `#!/bin/sh\nfor a in "$@"; do echo "$a" >> "${dir}/asked"; done\n[ -e "${dir}/cancel" ] && exit 1\nprintf '/a file\\n/$(b)\\n'\n`,
    );
    chmodSync(join(dir, 'zenity'), 0o755);
    vi.stubEnv('PATH', `${dir}:${process.env.PATH}`);
    const dialogs = new DesktopDialogs({ hasDisplay: true, page: () => undefined });
    const title = '"; touch /tmp/x $(id) --help';
    await expect(dialogs.showOpenDialog({ files: true, multiple: true, title, defaultPath: '/tmp' })).resolves.toEqual([
      '/a file',
      '/$(b)',
    ]);
    expect(readFileSync(join(dir, 'asked'), 'utf8').split('\n')).toEqual(
      expect.arrayContaining([`--title=${title}`, '--multiple', '--filename=/tmp/']),
    );
    writeFileSync(join(dir, 'cancel'), '');
    await expect(dialogs.showOpenDialog({ directories: true })).resolves.toEqual([]);
  },
);

it('lets tests answer, one answer for each dialog', async () => {
  const testFile = join(dir, 'answers.json');
  writeFileSync(testFile, JSON.stringify([['/project'], null]));
  vi.spyOn(console, 'error').mockImplementation(() => {});
  const dialogs = new DesktopDialogs({ hasDisplay: true, testFile, page: () => undefined });
  await expect(dialogs.showOpenDialog({ directories: true })).resolves.toEqual(['/project']);
  await dialogs.showErrorBox('Failed', 'because');
  await expect(dialogs.showOpenDialog({ files: true })).resolves.toEqual([]);
  expect(
    readFileSync(`${testFile}.log`, 'utf8')
      .trim()
      .split('\n')
      .map((line) => JSON.parse(line).kind),
  ).toEqual(['open', 'error', 'open']);
});

it('draws one dialog for a double click, and another after its answer', async () => {
  const own = new Map<string, (answer: { id: number; paths: string[] }) => void>();
  const sendOwn = vi.fn();
  const page = { own, sendOwn, on: () => () => {} } as unknown as ChromiumPage;
  const dialogs = new DesktopDialogs({ hasDisplay: false, page: () => page });
  for (const id of [1, 2]) {
    const first = dialogs.showOpenDialog({ files: true });
    await expect(dialogs.showOpenDialog({ files: true })).resolves.toEqual([]);
    await expect.poll(() => sendOwn.mock.calls.length).toBe(id);
    own.get('open-dialog-done')!({ id, paths: ['/a'] });
    await expect(first).resolves.toEqual(['/a']);
  }
});

// Checks the dialogs with a helper program of the desktop (replaced with a script here), and the answers that a test
// prepares.
import { chmodSync, existsSync, mkdtempSync, readFileSync, rmSync, writeFileSync } from 'node:fs';
import { homedir, tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterEach, beforeEach, describe, expect, it, vi } from 'vitest';
import { awaitValue } from '@/test/support/awaitValue';
import { isRunning } from '@/test/support/processes';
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

describe.runIf(process.platform === 'linux')('with the dialog program of a desktop', () => {
  const install = (script: string) => {
    writeFileSync(join(dir, 'zenity'), `#!/bin/sh\n${script}\n`);
    chmodSync(join(dir, 'zenity'), 0o755);
    vi.stubEnv('PATH', `${dir}:${process.env.PATH}`);
  };

  it('passes unusual names on unchanged, and returns nothing after a cancel', async () => {
    install(
      `for a in "$@"; do echo "$a" >> "${dir}/asked"; done\n[ -e "${dir}/cancel" ] && exit 1\nprintf '/a file \\n/$(b)\\n'`,
    );
    const dialogs = new DesktopDialogs({ hasDisplay: true, page: () => undefined });
    const title = '"; touch /tmp/x $(id) --help';
    await expect(dialogs.showOpenDialog({ files: true, multiple: true, title, defaultPath: '/tmp' })).resolves.toEqual([
      '/a file ',
      '/$(b)',
    ]);
    const asked = () => readFileSync(join(dir, 'asked'), 'utf8').split('\n');
    expect(asked()).toEqual(expect.arrayContaining([`--title=${title}`, '--multiple', '--filename=/tmp/']));
    writeFileSync(join(dir, 'cancel'), '');
    await expect(dialogs.showOpenDialog({ directories: true })).resolves.toEqual([]);
    expect(asked()).toEqual(expect.arrayContaining(['--title=Choose a folder', `--filename=${homedir()}/`]));
  });

  it('opens one dialog at a time, blocks the page, and closes the dialog when the user returns to the page', async () => {
    install(`echo $$ > "${dir}/pid"\nexec sleep 1000`);
    const own = new Map<string, () => void>();
    const sendOwn = vi.fn();
    const page = { own, sendOwn, on: () => () => {} } as unknown as ChromiumPage;
    const dialogs = new DesktopDialogs({ hasDisplay: true, page: () => page });
    const first = dialogs.showOpenDialog({ directories: true });
    await expect(dialogs.showOpenDialog({ directories: true })).resolves.toEqual([]);
    const pid = await awaitValue(() => existsSync(join(dir, 'pid')) && Number(readFileSync(join(dir, 'pid'), 'utf8')));
    own.get('wait-left')!();
    await expect(first).resolves.toEqual([]);
    expect([isRunning(pid), sendOwn.mock.calls]).toEqual([
      false,
      [
        ['wait', true],
        ['wait', false],
      ],
    ]);
  });
});

it('answers each dialog with the next of the answers that a test has prepared', async () => {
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

it('shows only one dialog in the page for a double click, and a new one after the first is answered', async () => {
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

import { execFileSync } from 'node:child_process';
import fs from 'node:fs';
import path from 'node:path';
import { afterEach, expect, it, vi } from 'vitest';
import { useTempDir } from '@/test/support/tempDir';
import { desktopPaths } from './paths';
import { PlatformHost } from './platformHost';

const dir = useTempDir();
afterEach(() => vi.unstubAllEnvs());

it('provides files, notices and dialogs', async () => {
  const emit = vi.fn();
  const showOpenDialog = vi.fn(async () => [] as string[]);
  const host = new PlatformHost({
    emit,
    store: { get: () => undefined, set: async () => {} },
    shell: {
      openPath: () => Promise.reject(new Error('no editor')),
      openUrl: async () => {},
      revealItem: async () => {},
    },
    dialog: { showOpenDialog },
  });
  const file = path.join(dir(), 'a');
  fs.writeFileSync(file, 'hello');
  fs.symlinkSync(path.join(dir(), 'gone'), path.join(dir(), 'dangling'));
  const read = async (length?: number) => Buffer.from(await host.fs.readFile(file, length)).toString();
  expect([await read(), await read(2), await read(0), await read(99)]).toEqual(['hello', 'he', '', 'hello']);
  expect(await host.fs.stat(dir())).toMatchObject({ type: 'dir' });
  expect(await host.fs.stat('/dev/null')).toMatchObject({ type: 'other' });
  expect(await host.fs.exists(path.join(dir(), 'dangling'))).toBe(false);
  host.notify.warn('careful');
  expect(emit).toHaveBeenCalledWith({ type: 'notify', level: 'warn', message: 'careful' });
  expect(await host.editor.pickDirectory()).toBeNull();
  await host.editor.pickFiles();
  expect(showOpenDialog).toHaveBeenLastCalledWith({ files: true, multiple: true });
  await expect(host.editor.openFile(file)).rejects.toThrow('no editor');
});

it('does not wait for a pipe or read a device', async () => {
  const { fs: files } = new PlatformHost({} as never);
  const pipe = path.join(dir(), 'pipe');
  execFileSync('mkfifo', [pipe]);
  await expect(files.readFile(pipe)).rejects.toThrow('not a regular file');
  await expect(files.readFile('/dev/zero', 10)).rejects.toThrow('not a regular file');
  await expect(files.writeFile(pipe, Buffer.from('a'))).rejects.toThrow();
  await files.writeFile('/dev/null', Buffer.from('a'));
});

it('replaces the content of a file', async () => {
  const { fs: files } = new PlatformHost({} as never);
  const file = path.join(dir(), 'notes');
  const write = async (text: string) => {
    await files.writeFile(file, Buffer.from(text));
    return fs.readFileSync(file, 'utf8');
  };
  expect([await write('old'), await write('longer'), await write('new')]).toEqual(['old', 'longer', 'new']);
});

it('returns paths below the folders that the environment specifies', () => {
  vi.stubEnv('HOME', dir());
  vi.stubEnv('VEXEL_DESKTOP_CONFIG_DIR', '');
  expect(desktopPaths.configFile()).toBe(path.join(dir(), '.config/vexel/desktop/config.json'));
  vi.stubEnv('VEXEL_DESKTOP_CONFIG_DIR', '/data/');
  expect(desktopPaths.logsDir()).toBe('/data/logs');
  expect(desktopPaths.harnessSkillsDir()).toBe(path.join(dir(), '.config/vexel/harness/skills'));
});

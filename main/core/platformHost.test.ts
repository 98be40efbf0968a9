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

it('replaces the content of a file, but not if the disk is full', async () => {
  const { fs: files } = new PlatformHost({} as never);
  const file = path.join(dir(), 'notes');
  const write = async (text: string) => {
    await files.writeFile(file, Buffer.from(text));
    return fs.readFileSync(file, 'utf8');
  };
  expect([await write('old'), await write('longer'), await write('new')]).toEqual(['old', 'longer', 'new']);
  const handle = await fs.promises.open(file);
  const full = vi.spyOn(Object.getPrototypeOf(handle), 'write').mockImplementationOnce(async () => {
    fs.appendFileSync(file, 'the part that still fits');
    throw new Error('ENOSPC');
  });
  await expect(write('changed and longer')).rejects.toThrow('ENOSPC');
  full.mockRestore();
  await handle.close();
  expect(fs.readFileSync(file, 'utf8')).toBe('new');
});

it('replaces the whole file if its folder refuses to change a part of it, but not if the disk is full', async () => {
  const { fs: files } = new PlatformHost({} as never);
  const file = path.join(dir(), 'notes');
  fs.writeFileSync(file, 'old and longer');
  const write = async () => {
    const refusal = Object.assign(new Error('not supported'), { code: 'ENOTSUP' });
    vi.spyOn(fs.promises, 'open').mockRejectedValueOnce(refusal);
    await files.writeFile(file, Buffer.from('new'));
  };
  const full = { blocks: 9, bavail: 0, bsize: 4096 } as fs.StatsFs;
  vi.spyOn(fs.promises, 'statfs').mockResolvedValueOnce(full);
  await expect(write()).rejects.toThrow("Check that the disk isn't full");
  expect(fs.readFileSync(file, 'utf8')).toBe('old and longer');
  await write();
  expect(fs.readFileSync(file, 'utf8')).toBe('new');
});

it('returns paths below the folders that the environment specifies', () => {
  vi.stubEnv('HOME', dir());
  vi.stubEnv('VEXEL_DESKTOP_CONFIG_DIR', '');
  expect(desktopPaths.configFile()).toBe(path.join(dir(), '.config/vexel/desktop/config.json'));
  vi.stubEnv('VEXEL_DESKTOP_CONFIG_DIR', '/data/');
  expect(desktopPaths.logsDir()).toBe('/data/logs');
  expect(desktopPaths.harnessSkillsDir()).toBe(path.join(dir(), '.config/vexel/harness/skills'));
});

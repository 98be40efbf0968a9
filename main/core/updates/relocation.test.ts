import { cpSync, existsSync, mkdirSync, readdirSync, readFileSync, writeFileSync } from 'node:fs';
import path from 'node:path';
import { beforeEach, expect, test } from 'vitest';
import { useTempDir } from '@/test/support/tempDir';
import { createRelocationService, type RelocationDeps, isBundleDirWritable } from './relocation';

const tempDir = useTempDir();
let dir: string;
let calls: string[];
let deps: RelocationDeps;

beforeEach(() => {
  dir = tempDir();
  calls = [];
  const programs = path.join(dir, 'Shared/Tavrin.app/Contents/MacOS');
  mkdirSync(programs, { recursive: true });
  writeFileSync(path.join(programs, 'tavrin'), 'program');
  deps = {
    isPackaged: true,
    platform: 'darwin',
    exePath: () => path.join(programs, 'tavrin'),
    homePath: () => path.join(dir, 'home'),
    copyDir: async (source, destination) => {
      calls.push('copy');
      cpSync(source, destination, { recursive: true });
    },
    relaunch: (executable) => calls.push(`relaunch ${path.relative(dir, executable)}`),
    quit: () => calls.push('quit'),
  };
});

const MOVED = 'home/Applications/Tavrin.app';
const move = (changes: Partial<RelocationDeps> = {}) =>
  createRelocationService({ ...deps, ...changes }).moveToUserApplications();

test('two calls move the application once, and it restarts in the new place', async () => {
  const service = createRelocationService(deps);
  const [first, second] = await Promise.all([service.moveToUserApplications(), service.moveToUserApplications()]);

  expect(first).toEqual({ ok: true, destination: path.join(dir, MOVED) });
  expect(second).toBe(first);
  expect(calls).toEqual(['copy', `relaunch ${MOVED}/Contents/MacOS/tavrin`, 'quit']);
  expect(readFileSync(path.join(dir, MOVED, 'Contents/MacOS/tavrin'), 'utf8')).toBe('program');
  expect(existsSync(deps.exePath())).toBe(true);
});

test('an existing file at the destination is not replaced', async () => {
  mkdirSync(path.join(dir, MOVED), { recursive: true });
  expect(await move()).toEqual({ ok: false, reason: 'destinationExists', destination: path.join(dir, MOVED) });
  expect(calls).toEqual([]);
});

test('an interrupted copy leaves nothing that looks like the application, and can be retried', async () => {
  const copyDir = async (_source: string, destination: string) => {
    mkdirSync(destination);
    throw new Error('No space left on device');
  };
  expect(await move({ copyDir })).toEqual({ ok: false, reason: 'error', message: 'No space left on device' });
  expect(readdirSync(path.join(dir, 'home/Applications'))).toEqual([]);
  expect(await move()).toMatchObject({ ok: true });
});

test.each<Partial<RelocationDeps>>([{ isPackaged: false }, { platform: 'linux' }, { platform: 'win32' }])(
  'only a packaged macOS build moves, not %j',
  async (changes) => {
    expect(await move(changes)).toMatchObject({ ok: false, reason: 'notSupported' });
    expect(calls).toEqual([]);
  },
);

test.runIf(process.platform !== 'darwin')(
  'allows updates wherever the application is installed, except on macOS',
  async () => {
    expect(await isBundleDirWritable('/missing/folder/of/program')).toBe(true);
  },
);

// Checks the space that a profile reserves, over several starts with free and full disks.
import fs from 'node:fs';
import { join } from 'node:path';
import { afterEach, expect, it, vi } from 'vitest';
import { useTempDir } from '@/test/support/tempDir';
import { provideReservedSpace } from './reservedSpace';

const dir = useTempDir();
afterEach(() => vi.restoreAllMocks());

const KB = 1024;
const held = () => fs.readdirSync(dir()).reduce((size, name) => size + fs.statSync(join(dir(), name)).size, 0) / KB;

function start(freeBytes: number): void {
  vi.spyOn(fs, 'statfsSync').mockReturnValue({ bavail: freeBytes / KB, bsize: KB } as fs.StatsFs);
  provideReservedSpace(dir());
}

it('frees a part of the reserved space for every start on a full disk, and reserves it again when there is space', async () => {
  start(0);
  expect(held()).toBe(0);
  start(2 ** 30);
  await expect.poll(held).toBe(1024);
  const left = [1, 2, 3, 4, 5].map(() => {
    start(4 * KB);
    return held();
  });
  expect(left).toEqual([768, 512, 256, 0, 0]);
  start(512 * KB);
  expect(held()).toBe(0);
  start(2 ** 30);
  await expect.poll(held).toBe(1024);
});

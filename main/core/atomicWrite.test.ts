import { randomUUID } from 'node:crypto';
import fs from 'node:fs';
import path from 'node:path';
import { expect, it, vi } from 'vitest';
import { useTempDir } from '@/test/support/tempDir';
import { atomicWriteFileSync, atomicWriteJson, removeBrokenWrites } from './atomicWrite';

const dir = useTempDir();
const json = (file: string) => JSON.parse(fs.readFileSync(file, 'utf8')) as unknown;

it("keeps the file's permissions, and follows a link instead of replacing it", async () => {
  const file = path.join(dir(), 'config.json');
  const link = path.join(dir(), 'link.json');
  fs.writeFileSync(file, '{}', { mode: 0o600 });
  fs.symlinkSync(file, link);
  await atomicWriteJson(link, { a: 1 });
  expect(json(file)).toEqual({ a: 1 });
  atomicWriteFileSync(file, '[2]');
  expect(json(link)).toEqual([2]);
  expect(fs.statSync(file).mode & 0o777).toBe(0o600);
  expect(fs.readdirSync(dir()).sort()).toEqual(['config.json', 'link.json']);
});

it.each([
  ['ext4', 0xef53, false],
  ['XFS', 0x58465342, true],
])('on %s, flushes a replaced file only if a power failure could empty it', async (_, type, flush) => {
  const file = path.join(dir(), 'drafts.json');
  fs.writeFileSync(file, '[]');
  vi.spyOn(fs.promises, 'statfs').mockResolvedValueOnce({ type } as fs.StatsFs);
  const write = vi.spyOn(fs.promises, 'writeFile');
  await atomicWriteJson(file, ['typed']);
  expect(write.mock.lastCall?.[2]).toMatchObject({ flush });
  vi.restoreAllMocks();
});

it('leaves no files behind if the target cannot be replaced', async () => {
  const target = path.join(dir(), 'taken');
  fs.mkdirSync(path.join(target, 'child'), { recursive: true });
  await expect(atomicWriteJson(target, 1)).rejects.toThrow();
  expect(() => atomicWriteFileSync(target, '1')).toThrow();
  expect(fs.readdirSync(dir())).toEqual(['taken']);
});

it('removes the temporary files of killed writes, but not those of running ones', async () => {
  const session = `${randomUUID()}.json`;
  const names = [
    session,
    `${session}.${randomUUID()}.tmp`,
    'config.json.4711.migrating.tmp',
    `blob.12.${randomUUID()}.tmp`,
    'notes.tmp',
  ];
  for (const name of names) fs.writeFileSync(path.join(dir(), name), '');
  await removeBrokenWrites([dir(), path.join(dir(), 'missing')], Date.now() - 60_000);
  expect(fs.readdirSync(dir())).toHaveLength(names.length);
  await removeBrokenWrites([dir()], Date.now() + 60_000);
  expect(fs.readdirSync(dir()).sort()).toEqual([session, 'notes.tmp'].sort());
});

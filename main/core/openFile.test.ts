import fs from 'node:fs';
import fsp from 'node:fs/promises';
import path from 'node:path';
import { afterEach, expect, it, vi } from 'vitest';
import { ArtifactService } from '@/main/workspace/artifacts/artifactService';
import { useTempDir } from '@/test/support/tempDir';
import { readRegularFile } from './openFile';
import { handleVexelFileRequest } from './schemes/sessionFileScheme';

const dir = useTempDir();
const at = (name: string) => path.join(dir(), name);
afterEach(() => vi.restoreAllMocks());

const operations = (['open', 'readlink', 'realpath', 'stat', 'lstat'] as const).map(
  (name) => [name, fsp[name] as (...args: unknown[]) => Promise<unknown>] as const,
);

/** Simulates another user who acts right after the given number of file operations. */
function interruptAfter(count: number, act: () => void): void {
  let done = 0;
  for (const [name, run] of operations) {
    vi.spyOn(fsp, name).mockImplementation((async (...args: unknown[]) => {
      const result = await run(...args);
      if (++done === count) act();
      return result;
    }) as never);
  }
}

const readPreview = async () => {
  const response = await handleVexelFileRequest({ url: 'vexel-file://local/s/page.html' }, async () => at('inside'));
  return response.body.toString();
};
const readArtifact = () => new ArtifactService(at('inside')).readArtifact(at('inside/page.html'));

it.each([
  ['a preview', 'linux', readPreview],
  ['a preview', 'darwin', readPreview],
  ['an artifact', 'linux', readArtifact],
] as const)('keeps %s inside its folder if a link replaces the file (%s)', async (_, platform, read) => {
  vi.spyOn(process, 'platform', 'get').mockReturnValue(platform);
  fs.mkdirSync(at('inside'));
  fs.writeFileSync(at('key'), 'secret');
  const page = at('inside/page.html');
  const putFile = () => fs.writeFileSync(page, 'page');
  const putLink = () => fs.symlinkSync(at('key'), page);
  const answers: string[] = [];
  for (const [first, second] of [
    [putFile, putLink],
    [putLink, putFile],
  ] as const) {
    for (const count of [1, 2, 3, 4]) {
      fs.rmSync(page, { force: true });
      first();
      interruptAfter(count, () => {
        fs.rmSync(page);
        second();
      });
      answers.push(await read().catch(() => 'refused'));
    }
  }
  expect(answers).toContain('page');
  expect(answers).not.toContain('secret');
});

it.runIf(process.platform === 'linux')('reads only the start of a system file, which may be endless', async () => {
  const [whole, start] = await Promise.all([
    fsp.readFile('/proc/self/status'),
    readRegularFile('/proc/self/status', 20),
  ]);
  expect(start).toEqual(whole.subarray(0, 20));
  // This file has 8 bytes for each page of the address space, which is several hundred gigabytes.
  fs.symlinkSync('/proc/self/pagemap', at('README.md'));
  expect(await readRegularFile(at('README.md'), 1000)).toHaveLength(1000);
});

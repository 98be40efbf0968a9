import { execFileSync } from 'node:child_process';
import fs from 'node:fs';
import path from 'node:path';
import { afterEach, expect, it, vi } from 'vitest';
import { useTempDir } from '@/test/support/tempDir';
import { SearchService } from './searchService';

const dir = useTempDir();
afterEach(() => void vi.useRealTimers());
const service = new SearchService(dir);
const search = (query: string, cwd?: string) => service.searchFiles(query, cwd);

function write(file: string, text = '', seconds = 1000): void {
  const target = path.join(dir(), file);
  fs.mkdirSync(path.dirname(target), { recursive: true });
  fs.writeFileSync(target, text);
  fs.utimesSync(target, seconds, seconds);
}

it('matches any part of the path in any case, in the given folder or else in the home folder', async () => {
  for (const file of ['src/app/Notes.txt', 'src/NOTES.md', 'other.md']) write(file);
  expect(await search(' notes ', '')).toEqual(['src/NOTES.md', 'src/app/Notes.txt']);
  expect(await search('app/no', path.join(dir(), 'src'))).toEqual(['app/Notes.txt']);
  expect(await search('', path.join(dir(), 'gone'))).toEqual([]);
});

it('finds a name in either encoding of its accents', async () => {
  for (const form of ['NFC', 'NFD']) write(`${form} Résumé.md`.normalize(form));
  for (const form of ['NFC', 'NFD']) expect(await search('RÉSUMÉ'.normalize(form))).toHaveLength(2);
});

it("returns no links, and nothing that the fixed patterns or the root's .gitignore exclude", async () => {
  const deepest = `${'d/'.repeat(12)}x`;
  const offered = ['kept.x', deepest, 'Dist/x', 'src/Library/x', 'src/local/x', 'x/build'];
  const hidden = ['.github/x', 'a/node_modules/x', 'a/dist', 'x.log', 'x~', 'Library/x', 'a/build/x', 'y.x'];
  for (const file of [...offered, ...hidden, `d/${deepest}`]) write(file);
  write('.gitignore', 'build/\r\n*.x\n!kept.x\n');
  write('src/.gitignore', 'local/');
  fs.symlinkSync('kept.x', path.join(dir(), 'link'));
  fs.symlinkSync('.', path.join(dir(), 'circle'));
  expect(await search('')).toEqual(offered);
});

it('does not wait for a pipe that is named .gitignore', async () => {
  write('a.md');
  execFileSync('mkfifo', [path.join(dir(), '.gitignore')]);
  expect(await search('')).toEqual(['a.md']);
});

it('returns the thirty matches nearest to the top, or the thirty newest files for an empty query', async () => {
  const top = Array.from({ length: 70 }, (_, index) => `z${index + 10}`);
  for (const file of top) write(file);
  write('a/z', '', 2000);
  expect(await search('z')).toEqual(top.slice(0, 30));
  expect(await search('  ')).toEqual(['a/z', ...top.slice(0, 29)]);
});

it('finds a name below thousands of files, but looks only at the first ones for the newest files', async () => {
  write('below/needle', '', 2000);
  write('0');
  for (let index = 1; index < 5000; index++) fs.linkSync(path.join(dir(), '0'), path.join(dir(), `${index}`));
  // On a busy computer, the time for a search could pass before it has listed the first folder.
  vi.useFakeTimers({ toFake: ['performance'] });
  // The first search ends early, because the user has typed on.
  expect(await Promise.all([search('need'), search('needle')])).toEqual([[], ['below/needle']]);
  expect(await search('')).not.toContain('below/needle');
});

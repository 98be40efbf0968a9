import fs from 'node:fs';
import path from 'node:path';
import { pathToFileURL } from 'node:url';
import { expect, it, vi } from 'vitest';
import { useTempDir } from '@/test/support/tempDir';
import { openLink } from './openLink';

const dir = useTempDir();

it.each([
  ['my%20notes.MD#top', 'openPath', 'my notes.MD'],
  ['run.desktop', 'revealItem', 'run.desktop'],
  ['run.desktop?.md', 'revealItem', 'run.desktop'],
  ['disguised.md', 'revealItem', 'disguised.md'],
  ['folder.md', 'revealItem', 'folder.md'],
])('opens a link to the file %s with %s', async (link, action, name) => {
  const at = (file: string) => path.join(fs.realpathSync(dir()), file);
  for (const file of ['my notes.MD', 'run.desktop']) fs.writeFileSync(at(file), '');
  fs.symlinkSync(at('run.desktop'), at('disguised.md'));
  fs.mkdirSync(at('folder.md'));
  const system = { openPath: vi.fn(), openUrl: vi.fn(), revealItem: vi.fn() };
  await openLink(system, `${pathToFileURL(at('')).href}/${link}`);
  const calls = Object.entries(system).flatMap(([key, { mock }]) => mock.calls.map(([file]) => [key, file]));
  expect(calls).toEqual([[action, at(name)]]);
});

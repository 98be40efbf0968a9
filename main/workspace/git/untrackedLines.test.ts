import fs from 'node:fs';
import path from 'node:path';
import { expect, it } from 'vitest';
import { useTempDir } from '@/test/support/tempDir';
import { countUntrackedLines } from './untrackedLines';

const tempDir = useTempDir();

it('counts the lines of new files, but not those of binary files or files outside the folder', async () => {
  const contents = {
    empty: '',
    two: 'a\nb\n',
    'open end': 'a\nb',
    long: `${'x'.repeat(65_535)}\n\n`,
    binary: 'a\n\0',
    'late zero': `${'x'.repeat(8192)}\0`,
    ['__proto__']: 'a',
  };
  const cwd = path.join(tempDir(), 'project');
  const outside = path.join(tempDir(), 'outside');
  fs.mkdirSync(path.join(cwd, 'folder'), { recursive: true });
  for (const [name, text] of Object.entries(contents)) fs.writeFileSync(path.join(cwd, name), text);
  fs.writeFileSync(outside, 'secret\n');
  fs.symlinkSync('two\nlines', path.join(cwd, 'link'));
  const asked = [...Object.keys(contents), 'link', 'folder', 'missing', '../outside', outside];
  expect(Object.entries(await countUntrackedLines(cwd, asked))).toEqual([
    ['empty', 0],
    ['two', 2],
    ['open end', 2],
    ['long', 2],
    ['binary', null],
    ['late zero', 1],
    ['__proto__', 1],
    ['link', 2],
    ['folder', 0],
  ]);
});

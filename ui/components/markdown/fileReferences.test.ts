import { expect, it } from 'vitest';
import {
  absoluteFileRefPath,
  countDiffLines,
  extractCommand,
  extractLineRange,
  extractPath,
  formatFileRef,
  normalizePath,
  parseMentionAsFileRef,
  stripCwdPrefix,
} from './fileReferences';

it.each([
  ['../x/../../y', '../../y'],
  ['/../a', '/a'],
  ['C:/a/..', 'C:/'],
  ['/a/./b/../c/', '/a/c'],
])('normalises %s', (path, expected) => expect(normalizePath(path)).toBe(expected));

it.each([
  ['/repo/src/a.c', '/repo/', 'src/a.c'],
  ['/repo', '/repo', '.'],
  ['/repository/a.c', '/repo', '/repository/a.c'],
  ['/etc/hosts', '/', 'etc/hosts'],
  ['c:/repo/src/a.c', 'C:\\Repo', 'src/a.c'],
  ['a\\b.c', undefined, 'a\\b.c'],
])('shows %s from %s as %s', (path, cwd, expected) => expect(stripCwdPrefix(path, cwd)).toBe(expected));

it.each<[string, string | undefined]>([
  [' docs/readme.md ', 'docs/readme.md'],
  ['C:\\work\\a.c:L10-L20', 'C:\\work\\a.c:10-20'],
  ['src/a.c:12:5', 'src/a.c:12'],
  ['src/a.c#L12-L20', 'src/a.c:12-20'],
  ['a/b.c:10-', 'a/b.c:10-'],
  ['guide.md:7', 'guide.md:7'],
  ...['https://a.b/c.md', 'mailto:a@b.c', 'Makefile:12', 'README', 'two\nlines.md', 'a/'.padEnd(256, 'x')].map(
    (text): [string, undefined] => [text, undefined],
  ),
])('parses %j as the file %s', (mention, expected) => {
  const ref = parseMentionAsFileRef(mention);
  expect(ref && formatFileRef(ref.path, ref.range)).toBe(expected);
});

it('finds the path and the command among the arguments of a tool call', () => {
  expect(extractPath({ file: '', filePath: '/w/a.ts', target: '/w/b.ts' }, '/w')).toBe('a.ts');
  expect(absoluteFileRefPath({ path: 'a.ts' }, null, null)).toBeUndefined();
  expect(absoluteFileRefPath(null, [{ path: '../b.ts' }], '/w/x')).toBe('/w/b.ts');
  expect(absoluteFileRefPath({ path: '~/b.ts' }, null, null)).toBe('~/b.ts');
  expect(extractCommand({ note: 'first', cmd: 'ls' })).toBe('ls');
  expect(extractCommand({ note: 'first', command: ['ls'], cmd: 'ls' })).toBe('first');
  expect(extractCommand(undefined)).toBe('');
});

it.each([
  [{ offset: 100, limit: 50 }, null, 'f:100-150'],
  [{ start: 0 }, null, 'f'],
  [{ start: '9', end: 5 }, null, 'f:9-9'],
  [{ start: 4 }, [{ path: 'f', line: -3 }], 'f:1'],
  [{ limit: 20 }, [{ path: 'f', line: null }], 'f:1-20'],
])('finds the lines in the arguments %j and the locations %j', (args, locations, expected) =>
  expect(formatFileRef('f', extractLineRange(args, locations))).toBe(expected),
);

it('counts changed lines, but not the headers of the files', () => {
  expect(countDiffLines('--- a\n+++ b\n@@\n-x\n+y\n+z\n w')).toEqual({ added: 2, removed: 1 });
  expect(countDiffLines('--- a\n+++ b\n')).toBeUndefined();
});

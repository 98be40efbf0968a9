import { expect, it } from 'vitest';
import { isFileLink, resolveMarkdownLink } from './fileLinks';

it.each([
  ['a.md', true],
  ['/etc/hosts', true],
  ['C:\\a.md', true],
  ['~/a.md', true],
  ['?raw', true],
  ['#part', false],
  ['https://a.b/c.md', false],
  ['mailto:a@b.c', false],
  ['data:text/plain,x', false],
])('knows whether %s is a file', (href, expected) => expect(isFileLink(href)).toBe(expected));

it.each([
  ['../top.md#x', 'docs/a.md', 'top.md'],
  ['b/./c%20d.md?raw#x', 'docs/a.md', 'docs/b/c d.md'],
  ['b.md', 'a.md', 'b.md'],
  ['../b.md', '/else/docs/a.md', '/else/b.md'],
  ['/work/src/../b.md', 'docs/a.md', 'b.md'],
  ['/etc/hosts', 'docs/a.md', '/etc/hosts'],
  ['../top.md', 'a.md', undefined],
  ['..', 'docs/a.md', undefined],
  ['?raw', 'a.md', undefined],
  ['50%.md', 'a.md', undefined],
])('resolves %s in %s', (link, file, expected) => expect(resolveMarkdownLink(link, file, '/work')).toBe(expected));

import { expect, it } from 'vitest';
import { fileUriToPath } from './filePaths';

it.each([
  ['file:///C:/dir/a%20b.txt', 'C:\\dir\\a b.txt'],
  ['file://localhost/tmp/x', '/tmp/x'],
  ['file:///tmp/%C3%BC%231', '/tmp/ü#1'],
  ['file://server/share/x', null],
  ['file:///tmp/%ff', null],
  ['https://example.test/x', null],
  ['/tmp/x', null],
])('reads the address %s', (uri, path) => {
  expect(fileUriToPath(uri)).toBe(path);
});

import { expect, it } from 'vitest';
import { redactFramePath, redactPaths, redactText } from './redactPaths';

it.each([
  ['Error at /Users/alice/proj/src/a.txt:12:4 failed', 'Error at <path> failed'],
  ['GET https://host/api/v1 ok', 'GET https://host/api/v1 ok'],
  ['//server/share', '<path>'],
  ['\\\\server\\share\\dir\\a.txt:3:1', '<path>'],
  ['C:\\Users\\bob\\a.txt and C:\\file.txt', '<path> and C:\\file.txt'],
  ['/Users/John Smith/My Docs/file name.txt', '<path> name.txt'],
  ['relative/path/x.txt, ./a/b, 1/2/2024', 'relative/path/x.txt, ./a/b, 1/2/2024'],
  ['/usr', '<path>'],
  ['/Users/José/x', '<path>é<path>'],
  ['%2FUsers%2Falice%2Fx.txt', '<path>'],
  ['open FILE:///tmp/x?y "now"', 'open <path> "now"'],
])('removes the paths from %s', (text, expected) => {
  expect(redactPaths(text)).toBe(expected);
  expect(redactPaths(expected)).toBe(expected);
});

it.each([
  ["open '/Users/Zoë Öl/Kunde (Ä)/geheim plan.txt'", "open '<path>'"],
  ['Cannot read /home/ann/Meine Übung/plan.txt now', 'Cannot read <path> now'],
  ["copy '/home/ann/Ann's plans' to '/home/l'été/x' isn't done", "copy '<path>' to '<path>' isn't done"],
  ['at /home/ann/node_modules/@acme/shop/a.js:3:4', 'at <path>:3:4'],
  ['/home/日本/秘密.txt, /home/é; moved /a to /b', '<path>, <path>; moved <path> to <path>'],
  ["at file:///home/ann/Ada's%20shop/a.js now", 'at <path> now'],
  ["can't open '/home/ann/Ada's shop/Zoë's plan.txt' or '/b'", "can't open '<path>' or '<path>'"],
  ["git config safe.directory '/home/ann/Ada'\\''s shop'", "git config safe.directory '<path>'"],
  ['no https://ann:key@host/x.git?token=key today', 'no https://host/x.git today'],
])('removes every part of names and keys from %s', (text, expected) => {
  expect(redactText(text)).toBe(expected);
  // The page has already applied `redactPaths` to its reports.
  expect(redactText(redactPaths(text))).toBe(expected);
  expect(redactText(expected)).toBe(expected);
});

it.each([
  ['/Users/alice/proj/a.txt', '/Users/<redacted>/proj/a.txt'],
  ['file:///Users/alice/a.txt', 'file:///Users/<redacted>/a.txt'],
  ['C:\\Users\\bob\\x\\y.txt', 'C:\\Users\\<redacted>\\x\\y.txt'],
  ['/home/u', '/home/<redacted>'],
  ['custom://host/Users/alice/x', 'custom://host/<path>'],
  ['custom://host/x/y', 'custom://host/x/y'],
  ['/opt/app/resources/x.txt', 'x.txt'],
  ['file:///opt/x/', 'x'],
  ['/', '/'],
  ['', ''],
  ['vexel://app/home/x/y', 'vexel://app/home/x/y'],
  ['https://host/x.txt', 'https://host/x.txt'],
  ['relative/x.txt', 'relative/x.txt'],
])('redacts the file path %s of a stack frame', (path, expected) => {
  expect(redactFramePath(path)).toBe(expected);
  expect(redactFramePath(expected)).toBe(expected);
});

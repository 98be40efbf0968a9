import { expect, it } from 'vitest';
import { toOsPlatform } from './shellActions';

it.each([
  ['MacIntel', 'mac'],
  ['Win32', 'windows'],
  ['Linux x86_64', 'other'],
  ['macos', 'other'],
  [undefined, 'other'],
])('recognises %s as %s', (raw, platform) => expect(toOsPlatform(raw)).toBe(platform));

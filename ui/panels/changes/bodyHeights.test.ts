import { expect, it } from 'vitest';
import { bodyHeightKey, cacheBodyHeight, cachedBodyHeight, clampBodyHeight } from './bodyHeights';

it('creates a different key for each pair of versions and each layout', () => {
  expect(bodyHeightKey('a.txt', true, '', 'abc')).toBe('a.txt|sbs|0|3|2166136261|440920331');
  expect(bodyHeightKey('a.txt', false, 'abc', '')).toBe('a.txt|inline|3|0|440920331|2166136261');
});

it('limits the height of a diff to between ten lines and most of the window', () => {
  window.innerHeight = 1000;
  expect([90, 400, 1000].map(clampBodyHeight)).toEqual([180, 400, 700]);
});

it('forgets the height that was written first', () => {
  for (let index = 0; index < 200; index++) cacheBodyHeight(`${index}`, index);
  cacheBodyHeight('0', 500);
  cacheBodyHeight('new', 300);
  expect(['0', '1', '2', 'new'].map(cachedBodyHeight)).toEqual([500, undefined, 2, 300]);
});

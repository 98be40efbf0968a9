import { expect, it } from 'vitest';
import { GIT_OUTPUT_CUT_MARK } from '@/shared/types/git';
import { parsePorcelain, parseRemoteToOwnerRepo } from './gitOutput';

it('leaves out the entry that was cut off', () => {
  const cut = `?? a\0R  new\0old\0?? half of a na${GIT_OUTPUT_CUT_MARK}`;
  expect(parsePorcelain(cut, '').map(({ path }) => path)).toEqual(['a', 'old -> new']);
});

it.each([
  ['https://example.invalid/owner/repo.git', 'owner/repo'],
  [' ssh://git@example.invalid:22/group/owner/repo.GIT\n', 'group/owner/repo'],
  ['git@example.invalid:owner/repo', 'owner/repo'],
  ['example.invalid:owner/repo', null],
  ['/srv/owner/repo.git', null],
])('reads the owner and the repository of %j', (url, expected) => {
  expect(parseRemoteToOwnerRepo(url)).toBe(expected);
});

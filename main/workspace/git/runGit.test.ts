import fs from 'node:fs';
import path from 'node:path';
import { expect, it } from 'vitest';
import { GIT_OUTPUT_CUT_MARK } from '@/shared/types/git';
import { useGitRepository } from '@/test/support/gitRepository';
import { parsePorcelain, parseRemoteToOwnerRepo } from './gitOutput';
import { endLimitedGits, runGit, runGitStrict } from './runGit';
import { countUntrackedLines } from './untrackedLines';

const { root, write } = useGitRepository();
const alias = (script: string) => ['-c', `alias.try=!${script}`, 'try'];

it('keeps five megabytes of the output and tells how the command ended', async () => {
  const { stdout, exitCode } = await runGit(root(), alias('yes | head -c 6000000; exit 3'));
  expect(exitCode).toBe(3);
  expect(stdout.endsWith(GIT_OUTPUT_CUT_MARK)).toBe(true);
  expect(stdout.length).toBeGreaterThan(5_000_000);
  expect(stdout.length).toBeLessThanOrEqual(5 * 1024 * 1024 + GIT_OUTPUT_CUT_MARK.length);
  await expect(runGitStrict(root(), alias('echo " no " >&2; false'))).rejects.toThrow(/^no$/);
  await expect(runGitStrict(root(), ['rev-parse', '--verify', '--quiet', 'x'])).rejects.toThrow(
    'git rev-parse --verify --quiet x failed (exit 1)',
  );
});

it('ends a command that takes too long, or longer than the application, with all that it has started', async () => {
  const args = alias('sleep 1000 & echo $! > pid; wait');
  const helper = () => Number(fs.readFileSync(path.join(root(), 'pid'), 'utf8'));
  await expect(runGit(root(), args, { timeoutMs: 500 })).rejects.toThrow(`git ${args.join(' ')} timed out after 500ms`);
  const first = helper();
  await expect.poll(() => isRunning(first)).toBe(false);

  const hanging = runGit(root(), args, { timeoutMs: 100_000 });
  await expect.poll(() => helper() || first).not.toBe(first);
  endLimitedGits();
  expect((await hanging).exitCode).toBe(-1);
  await expect.poll(() => isRunning(helper())).toBe(false);
});

/** One that has ended may wait for its parent to take note. */
function isRunning(pid: number): boolean {
  try {
    process.kill(pid, 0);
    return !/^State:\s+Z/m.test(fs.readFileSync(`/proc/${pid}/status`, 'utf8'));
  } catch {
    return false;
  }
}

it('leaves out the entry in which the output was cut', () => {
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

it('counts the lines of new files, and neither those of binary ones nor any outside the folder', async () => {
  const contents = {
    empty: '',
    two: 'a\nb\n',
    'open end': 'a\nb',
    long: `${'x'.repeat(65_535)}\n\n`,
    binary: 'a\n\0',
    'late zero': `${'x'.repeat(8192)}\0`,
    ['__proto__']: 'a',
  };
  for (const [name, text] of Object.entries(contents)) write(name, text);
  write('../outside', 'secret\n');
  fs.symlinkSync('two\nlines', path.join(root(), 'link'));
  const asked = [...Object.keys(contents), 'link', '.git', 'missing', '../outside', path.join(root(), '../outside')];
  expect(Object.entries(await countUntrackedLines(root(), asked))).toEqual([
    ['empty', 0],
    ['two', 2],
    ['open end', 2],
    ['long', 2],
    ['binary', null],
    ['late zero', 1],
    ['__proto__', 1],
    ['link', 2],
    ['.git', 0],
  ]);
});

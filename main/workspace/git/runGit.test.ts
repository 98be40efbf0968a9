import fs from 'node:fs';
import path from 'node:path';
import { afterEach, expect, it, vi } from 'vitest';
import { endDependents } from '@/main/core/processGroup';
import { GIT_OUTPUT_CUT_MARK } from '@/shared/types/git';
import { useGitRepository } from '@/test/support/gitRepository';
import { isRunning } from '@/test/support/processes';
import { FETCH, runGit, runGitStrict } from './runGit';

const { dir, root, git, write, commit } = useGitRepository();
afterEach(() => void vi.useRealTimers());

const alias = (script: string) => ['-c', `alias.try=!${script}`, 'try'];

it('keeps five megabytes of output and reports how the command ended', async () => {
  const { stdout, exitCode } = await runGit(root(), alias('yes | head -c 6000000; exit 3'));
  expect(exitCode).toBe(3);
  expect(stdout.endsWith(GIT_OUTPUT_CUT_MARK)).toBe(true);
  expect(stdout.length).toBeGreaterThan(5_000_000);
  expect(stdout.length).toBeLessThanOrEqual(5 * 1024 * 1024 + GIT_OUTPUT_CUT_MARK.length);
  expect(await runGit(root(), alias('yes'), { isQuery: true })).toMatchObject({ exitCode: 0 });
  await expect(runGitStrict(root(), alias('echo " no " >&2; false'))).rejects.toThrow(/^no$/);
  await expect(runGitStrict(root(), ['rev-parse', '--verify', '--quiet', 'x'])).rejects.toThrow(
    'git rev-parse --verify --quiet x failed (exit 1)',
  );
});

it('ends a command that times out, or that outlives the application, together with its helpers', async () => {
  vi.useFakeTimers({ toFake: ['setTimeout'] });
  const pidFile = path.join(root(), 'pid');
  const args = alias('sleep 1000 & echo $! > pid; wait');
  const start = async () => {
    fs.writeFileSync(pidFile, '');
    // A distant time, because each attempt of the poll advances the clock too.
    const ended = runGit(root(), args, { timeoutMs: 60_000 }).catch((error: Error) => error.message);
    await expect.poll(() => fs.readFileSync(pidFile, 'utf8')).toMatch(/\n$/);
    return { ended, helper: Number(fs.readFileSync(pidFile, 'utf8')) };
  };

  const slow = await start();
  vi.advanceTimersByTime(60_000);
  expect(await slow.ended).toBe(`git ${args.join(' ')} timed out after 60000ms`);
  await expect.poll(() => isRunning(slow.helper)).toBe(false);

  const hanging = await start();
  endDependents();
  expect(await hanging.ended).toMatchObject({ exitCode: -1 });
  await expect.poll(() => isRunning(hanging.helper)).toBe(false);
});

it.each([
  ['does not end a slow command that reports its progress', "yes | tr '\\n' '\\r'", /^0$/],
  ['ends a slow command that prints only messages', 'yes', /timed out/],
])('%s', async (_, output, outcome) => {
  vi.useFakeTimers({ toFake: ['setTimeout'] });
  const step = path.join(root(), 'step');
  // This is more than the system buffers, so the file appears only after `runGit` has read some of it.
  const report = `${output} | head -c 1000000 >&2; echo > step; while [ -e step ]; do sleep 0.05; done`;
  const ended = runGit(root(), alias(`${report}; ${report}`), { timeoutMs: 3_600_000 }).then(
    ({ exitCode }) => String(exitCode),
    (error: Error) => error.message,
  );
  for (let count = 0; count < 2; count++) {
    await expect.poll(() => fs.existsSync(step)).toBe(true);
    vi.advanceTimersByTime(3_000_000);
    fs.rmSync(step);
  }
  expect(await ended).toMatch(outcome);
});

it('reports no progress without a timeout, because git would end halfway if the application had exited', async () => {
  vi.stubEnv('GIT_PROGRESS_DELAY', '0');
  await git('commit', '--quiet', '--allow-empty', '--message=first');
  write('a.txt', '');
  await commit('second');
  await git('reset', '--quiet', '--hard', 'HEAD~');
  expect(await runGit(root(), ['merge', '--ff-only', 'ORIG_HEAD'])).toMatchObject({ exitCode: 0, stderr: '' });
});

it('fetches with a report on the progress, even for a single large file', async () => {
  await git('commit', '--quiet', '--allow-empty', '--message=first');
  const clone = path.join(dir(), 'clone');
  await git('clone', '--quiet', root(), clone);
  const noise = Array.from({ length: 64 }, () => crypto.getRandomValues(Buffer.alloc(65_536)));
  fs.writeFileSync(path.join(root(), 'film'), Buffer.concat(noise));
  await commit('film');
  // Git reports once a second, and this takes at least three.
  const slowly = 'for part in $(seq 60); do dd bs=64k count=1 2>/dev/null; sleep 0.05; done; cat';
  const program = write('../slow', `#!/bin/sh\ngit upload-pack "$@" | (${slowly})\n`, 0o755);
  const { stderr } = await runGit(clone, ['-c', `remote.origin.uploadpack=${program}`, ...FETCH]);
  expect(stderr).toMatch(/ 66% .*B\/s/);
});

it('neither waits for a program that a command has left in the background, nor ends it', async () => {
  const [blocker, survived] = ['blocker', 'survived'].map((name) => path.join(root(), name)) as [string, string];
  fs.writeFileSync(blocker, '');
  const daemon = `while [ -e ${blocker} ]; do sleep 0.05; done; echo late; echo late >&2; echo > ${survived}`;
  const args = alias(`(${daemon}) & echo one; echo two >&2`);
  expect(await runGit(root(), args)).toEqual({ stdout: 'one\n', stderr: 'two\n', exitCode: 0 });
  fs.rmSync(blocker);
  await expect.poll(() => fs.existsSync(survived)).toBe(true);
});

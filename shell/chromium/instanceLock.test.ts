import { mkdirSync, utimesSync, writeFileSync } from 'node:fs';
import { userInfo } from 'node:os';
import { join } from 'node:path';
import { afterEach, expect, it, vi } from 'vitest';
import { useTempDir } from '@/test/support/tempDir';
import { InstanceLock } from './instanceLock';

const dir = useTempDir();
afterEach(() => vi.unstubAllEnvs());

it.each<[trouble: string, userDataDir: string, prepare: (userDataDir: string) => void]>([
  [
    'a start that crashed has left its guard, and the clock was put back since',
    'data',
    (userDataDir) => {
      const guard = join(userDataDir, 'instance.sock.guard');
      const tomorrow = new Date(Date.now() + 86_400_000);
      writeFileSync(guard, '');
      utimesSync(guard, tomorrow, tomorrow);
    },
  ],
  [
    'the path is long, and another user has taken the usual name among the temporary files',
    'long'.repeat(30),
    () => {
      vi.stubEnv('TMPDIR', dir());
      writeFileSync(join(dir(), `vexel-tavrin-${userInfo().uid}`), '');
    },
  ],
])('one instance gets the lock, and the command line of the next, though %s', async (_trouble, name, prepare) => {
  const userDataDir = join(dir(), name);
  mkdirSync(userDataDir);
  prepare(userDataDir);
  const onSecond = vi.fn();
  const [first, second] = [1, 2].map(() => new InstanceLock(onSecond, () => false));
  const commandLine = { argv: ['vexel://oauth/callback'], cwd: '/' };
  expect(await first!.take(userDataDir, commandLine)).toBe(true);
  expect(await second!.take(userDataDir, commandLine)).toBe(false);
  expect(onSecond).toHaveBeenCalledExactlyOnceWith(commandLine);
  first!.release();
});

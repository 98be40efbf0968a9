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
    'a crashed start has left its guard file, and the clock was set back since',
    'data',
    (userDataDir) => {
      const guard = join(userDataDir, 'instance.sock.guard');
      const tomorrow = new Date(Date.now() + 86_400_000);
      writeFileSync(guard, '');
      utimesSync(guard, tomorrow, tomorrow);
    },
  ],
  [
    'the path is too long for a socket, and the folder for temporary sockets cannot be created',
    'long'.repeat(30),
    () => {
      vi.stubEnv('TMPDIR', dir());
      writeFileSync(join(dir(), `vexel-tavrin-${userInfo().uid}`), '');
    },
  ],
])(
  'one instance receives the lock, and the command line of the next one, even if %s',
  async (_trouble, name, prepare) => {
    const userDataDir = join(dir(), name);
    mkdirSync(userDataDir);
    prepare(userDataDir);
    const onSecond = vi.fn();
    const [first, second] = [1, 2].map(() => new InstanceLock(onSecond, () => false));
    const commandLine = ['vexel://oauth/callback'];
    expect(await first!.take(userDataDir, commandLine)).toBe(true);
    expect(await second!.take(userDataDir, commandLine)).toBe(false);
    expect(onSecond).toHaveBeenCalledExactlyOnceWith(commandLine);
    first!.release();
  },
);

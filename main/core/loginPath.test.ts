import fs from 'node:fs';
import path from 'node:path';
import { afterEach, beforeEach, expect, it, vi } from 'vitest';
import { useTempDir } from '@/test/support/tempDir';
import { initPath } from './loginPath';
import { getNativePath, readShellPath, resetPathCaptures } from './pathCapture';

const dir = useTempDir();
const shell = (script: string, name = 'shell') => {
  const file = path.join(dir(), name);
  fs.writeFileSync(file, `#!/bin/sh\n${script}\n`, { mode: 0o755 });
  vi.stubEnv('SHELL', file);
  return file;
};

beforeEach(() => {
  resetPathCaptures();
  vi.stubEnv('HOME', dir());
  vi.stubEnv('PATH', '/usr/bin:/bin');
});
afterEach(() => vi.unstubAllEnvs());

it("uses the login shell's PATH, and doesn't disturb what the profile has started in the background", async () => {
  const [blocker, survived] = [path.join(dir(), 'blocker'), path.join(dir(), 'survived')];
  fs.writeFileSync(blocker, '');
  const daemon = `while [ -e ${blocker} ]; do sleep 0.05; done; echo Hello; echo > ${survived}`;
  shell(`(${daemon}) & echo Welcome; PATH=/from/profile:/usr/bin; eval "$4"; echo /tmp`);
  await initPath();
  expect(process.env.PATH).toBe('/from/profile:/usr/bin');
  expect(getNativePath()).toBe('/usr/bin:/bin');
  fs.rmSync(blocker);
  await expect.poll(() => fs.existsSync(survived)).toBe(true);
});

it("reads a C shell's PATH without `-l`, which it would refuse", async () => {
  const tcsh = shell(`[ "$1" = -l ] && exit 1; PATH=/from/login; eval "$3"`, 'tcsh');
  expect(await readShellPath(tcsh, ['-i'])).toBe('/from/login');
});

it.each([
  ['fails', 'exit 1'],
  ['is replaced by another program', 'exec true'],
])('builds PATH from existing folders if the login shell %s', async (_what, interactive) => {
  const made = [
    '.local/share/fnm/node-versions/v1/installation/bin',
    '.nvm/versions/node/v2/bin',
    '.cargo/bin',
    'extra',
  ];
  for (const name of made) fs.mkdirSync(path.join(dir(), name), { recursive: true });
  const [fnm, nvm, cargo, extra] = made.map((name) => path.join(dir(), name));
  // Only the interactive shell (-i) has this problem.
  shell(`if [ "$2" = -i ]; then ${interactive}; exit; fi; PATH="/usr/bin:${extra}:/missing"; eval "$3"`);
  vi.stubEnv('FNM_DIR', '');
  vi.stubEnv('NVM_DIR', '');
  await initPath();
  const found = process.env.PATH!.split(':').filter((entry) => !/^\/(usr\/local|opt)\//.test(entry));
  expect(found).toEqual(['/usr/bin', '/bin', extra, fnm, nvm, cargo]);
});

it('gives up on a shell that hangs and ignores signals', async () => {
  expect(await readShellPath(shell("trap '' TERM; sleep 1000 & wait"), [], 300)).toBeUndefined();
});

import fs from 'node:fs';
import path from 'node:path';
import { afterEach, beforeEach, expect, it, vi } from 'vitest';
import { useTempDir } from '@/test/support/tempDir';
import { initPath } from './loginPath';
import { getNativePath, resetPathCaptures, runShell } from './pathCapture';

const dir = useTempDir();
const shell = (script: string) => {
  const file = path.join(dir(), 'shell');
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

it("uses the login shell's PATH, whatever else its profile prints or starts", async () => {
  shell(`sleep 10 & echo Welcome; printf 'no line break'; PATH=/from/profile:/usr/bin; eval "$4"; echo /tmp`);
  await initPath();
  expect(process.env.PATH).toBe('/from/profile:/usr/bin');
  expect(getNativePath()).toBe('/usr/bin:/bin');
});

it.each([
  ['fails', 'exit 1'],
  ['is replaced by another one after it has printed something else', 'echo /tmp'],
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
  shell(`if [ "$2" = -i ]; then ${interactive}; exit; fi; echo "/usr/bin:${extra}:/missing"`);
  vi.stubEnv('FNM_DIR', '');
  vi.stubEnv('NVM_DIR', '');
  await initPath();
  const found = process.env.PATH!.split(':').filter((entry) => !/^\/(usr\/local|opt)\//.test(entry));
  expect(found).toEqual(['/usr/bin', '/bin', extra, fnm, nvm, cargo]);
});

it('gives up on a shell that hangs and ignores signals', async () => {
  expect(await runShell(shell("trap '' TERM; sleep 1000 & wait"), [], 300)).toBeUndefined();
});

import {
  chmodSync,
  cpSync,
  existsSync,
  mkdirSync,
  mkdtempSync,
  readFileSync,
  rmSync,
  utimesSync,
  writeFileSync,
} from 'node:fs';
import { tmpdir } from 'node:os';
import path from 'node:path';
import { afterEach, beforeEach, describe, expect, it, vi } from 'vitest';
import type * as HarnessLaunch from './harnessLaunch';

let dir: string;

/** Loads the module after the test's folder was set as the home folder, which the module reads only once. */
async function load(): Promise<typeof HarnessLaunch> {
  vi.resetModules();
  return import('./harnessLaunch');
}

function program(file: string, text = '', mode = 0o755): string {
  const target = path.join(dir, file);
  mkdirSync(path.dirname(target), { recursive: true });
  writeFileSync(target, `#!/bin/sh\n${text}\n`);
  chmodSync(target, mode);
  return target;
}

beforeEach(() => {
  dir = mkdtempSync(path.join(tmpdir(), 'harness-launch-'));
  vi.stubEnv('HOME', dir);
  vi.stubEnv('SHELL', '');
  vi.stubEnv('PATH', '/usr/bin:/bin');
});

afterEach(() => {
  vi.unstubAllEnvs();
  rmSync(dir, { recursive: true, force: true });
});

describe('finding the agent', () => {
  it('accepts only the installed agent in a packaged build', async () => {
    const { resolveHarnessLaunchTarget } = await load();
    const deps = { isPackaged: true, resourcesPath: path.join(dir, 'res'), platform: 'linux' as const, arch: 'x64' };
    const expected = path.join(dir, 'res/vexel-harness/linux-x64/bin/vexel');
    const elsewhere = program('elsewhere/vexel');

    expect(resolveHarnessLaunchTarget(deps, elsewhere)).toEqual({
      ok: false,
      reason: 'bundled-harness-missing',
      expectedPath: expected,
    });
    program('res/vexel-harness/linux-x64/bin/vexel', '', 0o644);
    expect(resolveHarnessLaunchTarget(deps, elsewhere).ok).toBe(false);
    chmodSync(expected, 0o755);
    expect(resolveHarnessLaunchTarget(deps, elsewhere)).toEqual({ ok: true, command: expected, source: 'bundled' });
  });

  it('searches the preferred path, the usual folders, the login shell and the PATH', async () => {
    const { resolveHarnessLaunchTarget, resolveVexelExecutable } = await load();
    const deps = { isPackaged: false, resourcesPath: '', platform: process.platform, arch: process.arch };
    expect(resolveHarnessLaunchTarget(deps, 'vexel')).toEqual({ ok: false, reason: 'not-found' });

    vi.stubEnv('PATH', `${path.dirname(program('on-path/vexel'))}:/usr/bin:/bin`);
    expect(resolveVexelExecutable('vexel')).toBe(path.join(dir, 'on-path/vexel'));
    vi.stubEnv('SHELL', program('shell', 'echo; echo "  $3 /from/shell/vexel  "'));
    expect(resolveVexelExecutable('vexel')).toBe('command -v vexel /from/shell/vexel');
    // The order of the names matters more than that of the folders: `.local/bin` is searched
    // first, but only for "vexel".
    program('.local/bin/vexel-code');
    program('.cargo/bin/vexel');
    expect(resolveVexelExecutable('vexel')).toBe(path.join(dir, '.cargo/bin/vexel'));
    program('mine/vexel');
    expect(resolveVexelExecutable('$HOME/mine/vexel')).toBe(path.join(dir, 'mine/vexel'));
    expect(resolveVexelExecutable(path.join(dir, 'mine'))).toBe(path.join(dir, '.cargo/bin/vexel'));
  });
});

describe('the version of the agent', () => {
  it.each([
    ['0.1.96', '0.1.96', true],
    ['0.1.95', '0.1.95', false],
    ['Vexel Code 1.2 (build 7)', '1.2.0', true],
    ['', undefined, false],
  ])('reads "%s" as %s', async (line, version, supported) => {
    const { getVexelCliVersion, isSupported } = await load();
    const executable = program('vexel', `echo "${line}"`);
    expect(await getVexelCliVersion(executable)).toBe(version);
    expect(await isSupported(executable, 'multi-model-flag')).toBe(supported);
  });

  it('runs the executable again only if it has changed', async () => {
    const { getVexelCliVersion } = await load();
    const executable = program('vexel', `echo run >> ${dir}/runs; echo 1.0.0`);
    await getVexelCliVersion(executable);
    await getVexelCliVersion(executable);
    expect(readFileSync(path.join(dir, 'runs'), 'utf8')).toBe('run\n');
    program('vexel', 'echo 2.0.0');
    utimesSync(executable, new Date(), new Date(Date.now() + 5_000));
    expect(await getVexelCliVersion(executable)).toBe('2.0.0');
    expect(await getVexelCliVersion(path.join(dir, 'missing'))).toBeUndefined();
  });
});

it('copies npm again only if a version has changed', async () => {
  const { ensureNpxRuntimeMirror, resolveNpmCli, setInstallation } = await load();
  const source = path.join(dir, 'res/npm-bin');
  mkdirSync(path.join(source, 'npm_deps/semver'), { recursive: true });
  writeFileSync(path.join(source, 'package.json'), '{"version":"11.0.0"}');
  const install = (version: string) =>
    setInstallation({
      isPackaged: true,
      resourcesPath: path.join(dir, 'res'),
      appPath: dir,
      userDataDir: path.join(dir, 'data'),
      version,
    });
  mkdirSync(path.join(dir, 'data'));

  install('1.0.0');
  const copy = ensureNpxRuntimeMirror();
  expect(existsSync(path.join(copy, 'node_modules/semver'))).toBe(true);
  expect(resolveNpmCli()).toBe(path.join(copy, 'bin/npm-cli.js'));
  cpSync(path.join(copy, 'package.json'), path.join(copy, 'kept.json'));
  ensureNpxRuntimeMirror();
  expect(existsSync(path.join(copy, 'kept.json'))).toBe(true);
  install('1.0.1');
  ensureNpxRuntimeMirror();
  expect(existsSync(path.join(copy, 'kept.json'))).toBe(false);
});

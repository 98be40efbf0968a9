/*
 * Checks which variables a terminal's program receives, and where its search path comes from. The
 * environment is emptied and refilled before each test, and PATH changes once the native path has
 * been captured, so the result shows which of the two values was used.
 */
import { afterEach, beforeEach, expect, it, vi } from 'vitest';
import { captureNativePath, resetPathCaptures } from '@/main/core/pathCapture';
import { buildSpawnEnv, buildWindowsSpawnEnv } from './spawnEnvironment';

beforeEach(async () => {
  vi.unstubAllEnvs();
  // A variable of the machine that runs the tests, such as LANG, would otherwise appear in the
  // exact comparisons below.
  for (const name of Object.keys(process.env)) vi.stubEnv(name, undefined);
  vi.stubEnv('PATH', '/native');
  vi.stubEnv('HOME', '/home/me');
  vi.stubEnv('SECRET_TOKEN', 'x');
  resetPathCaptures();
  await captureNativePath();
  vi.stubEnv('PATH', '/repaired');
});
afterEach(() => {
  vi.unstubAllEnvs();
  resetPathCaptures();
});

const shell = { shell: '/bin/zsh', harnessPathDir: '/agent/bin', isShell: true };
const terminal = { TERM: 'xterm-256color', HOME: '/home/me', SHELL: '/bin/zsh' };

it("adds the agent's folder to a shell's search path, and gives other programs the login shell's path", () => {
  // SECRET_TOKEN is set but not on the allowlist, so this exact comparison fails if it gets
  // through.
  expect(buildSpawnEnv(shell)).toEqual({ ...terminal, PATH: '/native:/agent/bin' });
  expect(buildSpawnEnv({ ...shell, isShell: false })).toEqual({ ...terminal, PATH: '/repaired' });
  expect(buildSpawnEnv({ ...shell, override: { PATH: '/mine', X: '1' } })).toEqual({
    ...terminal,
    PATH: '/mine',
    X: '1',
  });
});

it("keeps the length of the user's history, because bash would cut the file to 500 lines", () => {
  vi.stubEnv('HISTSIZE', '1000');
  expect(buildSpawnEnv(shell)).toMatchObject({ HISTSIZE: '1000' });
});

it('treats "Path" as PATH on Windows', () => {
  const paths = (env: Record<string, string>) => Object.entries(env).filter(([key]) => key.toUpperCase() === 'PATH');
  // The Windows variant starts from the current process.env, so even a shell gets /repaired.
  expect(paths(buildWindowsSpawnEnv(shell))).toEqual([['PATH', '/repaired:/agent/bin']]);
  // The inherited PATH has to go, or the program would receive two spellings with different
  // values.
  expect(paths(buildWindowsSpawnEnv({ ...shell, override: { Path: 'C:\\mine' } }))).toEqual([['Path', 'C:\\mine']]);
  expect(buildWindowsSpawnEnv(shell)).toMatchObject({ SECRET_TOKEN: 'x' });
});

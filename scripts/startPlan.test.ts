import { mkdirSync, writeFileSync } from 'node:fs';
import path from 'node:path';
import { afterEach, beforeEach, expect, it, vi } from 'vitest';
import { InstanceLock } from '@/shell/chromium/instanceLock';
import { useTempDir } from '@/test/support/tempDir';

const dir = useTempDir();

function provide(file: string, text: string): void {
  const target = path.join(dir(), file);
  mkdirSync(path.dirname(target), { recursive: true });
  writeFileSync(target, text, { mode: 0o755 });
}

beforeEach(() => {
  const display = { DISPLAY: ':0', WAYLAND_DISPLAY: '', VEXEL_HEADLESS: '' };
  const folders = { VEXEL_CLI_PATH: '', VEXEL_DESKTOP_CONFIG_DIR: '', VEXEL_USER_DATA_DIR: path.join(dir(), 'data') };
  const env = { ...display, ...folders, HOME: dir(), SHELL: '/bin/sh', PATH: '/usr/bin:/bin' };
  for (const [name, value] of Object.entries(env)) vi.stubEnv(name, value);
  vi.resetModules();
});
afterEach(() => vi.unstubAllEnvs());

const running = new InstanceLock(
  () => {},
  () => false,
);
afterEach(() => running.release());

it.each<[plan: string, machine: string, prepare: () => unknown]>([
  ['demo', 'without an agent', () => {}],
  [
    'application',
    'with an agent on the login shell’s PATH',
    () => {
      provide('.profile', 'PATH="$HOME/tools:$PATH"');
      provide('tools/vexel', '');
    },
  ],
  [
    'application',
    'with an agent that is only in the configuration',
    () => {
      provide('tools/my-agent', '');
      provide('data/app-data/config.json', '{ "vexel": { "executablePath": "$HOME/tools/my-agent" } }');
    },
  ],
  [
    'application',
    'where the file in VEXEL_CLI_PATH does not exist',
    () => vi.stubEnv('VEXEL_CLI_PATH', path.join(dir(), 'lost')),
  ],
  [
    // A build would replace files that the running application still has to load.
    'running',
    'where the application is already running',
    () => {
      vi.stubEnv('VEXEL_CLI_PATH', path.join(dir(), 'vexel'));
      return running.take(path.join(dir(), 'data'), []);
    },
  ],
  ['picture', 'without a display', () => vi.stubEnv('DISPLAY', '')],
])('plans "%s" on a machine %s', async (plan, _machine, prepare) => {
  await prepare();
  expect((await import('./startPlan')).startPlan).toBe(plan);
});

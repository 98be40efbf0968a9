import fs from 'node:fs';
import path from 'node:path';
import { afterEach, beforeEach, expect, it, vi } from 'vitest';
import { useTempDir } from '@/test/support/tempDir';
import { leaveStartFolder } from './startFolder';

const dir = useTempDir();
const original = process.cwd();
let startFolder = '';

beforeEach(() => {
  vi.stubEnv('HOME', fs.realpathSync(dir()));
  startFolder = path.join(process.env.HOME!, 'start');
  fs.mkdirSync(startFolder);
  process.chdir(startFolder);
});
afterEach(() => {
  process.chdir(original);
  vi.unstubAllEnvs();
});

it.each([
  ['VEXEL_USER_DATA_DIR', 'data', () => path.join(startFolder, 'data')],
  ['VEXEL_BROWSER_PATH', '../chromium', () => path.join(startFolder, '../chromium')],
  ['VEXEL_CLI_PATH', '/opt/vexel', () => '/opt/vexel'],
  ['VEXEL_CLI_PATH', '$HOME/vexel', () => path.join(process.env.HOME!, 'vexel')],
  ['VEXEL_CLI_PATH', 'vexel', () => 'vexel'],
  ['VEXEL_DESKTOP_CONFIG_DIR', '', () => ''],
])('moves to the home folder, and %s=%s keeps its meaning', (name, value, expected) => {
  vi.stubEnv(name, value);
  leaveStartFolder();
  expect(process.cwd()).toBe(process.env.HOME);
  expect(process.env[name]).toBe(expected());
});

it('leaves a deleted folder, even if there is no home folder', () => {
  fs.rmdirSync(startFolder);
  vi.stubEnv('HOME', path.join(dir(), 'missing'));
  leaveStartFolder();
  expect(process.cwd()).toBe('/');
});

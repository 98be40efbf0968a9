// Tests the conversation that `npm start` shows if there is no display.
import { execFile } from 'node:child_process';
import { existsSync } from 'node:fs';
import path from 'node:path';
import { promisify } from 'node:util';
import { expect, test } from 'vitest';
import { useTempDir } from '../support/tempDir';

const dir = useTempDir();

test('prints a whole conversation and saves a screenshot of the window', async () => {
  const picture = path.join(dir(), 'new/window.png');
  const root = path.join(import.meta.dirname, '../..');
  const script = ['--import', 'tsx', 'scripts/picture.ts', picture];
  const { stdout } = await promisify(execFile)(process.execPath, script, { cwd: root });
  expect(stdout).toMatch(/^You: .*gift cards[^]*Edited src\/cart\.ts[^]*Agent: .*\n$/);
  expect(existsSync(picture)).toBe(true);
});

// Checks what happens to a view if its browser fails. A script takes the place of the browser. It either starts the
// real one, or exits to simulate a failure.
import { existsSync } from 'node:fs';
import { mkdtemp, readFile, rm, writeFile } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterAll, beforeAll, expect, it } from 'vitest';
import type { View } from '../../contract';
import { findBrowser } from '../findBrowser.mjs';
import { type ShellUnderTest, startShell } from '../testing/shellUnderTest';

const PAGE = 'data:text/html,<title>Here</title>';
const ENDLESS = 'data:text/html,<script>setInterval(() => { for (;;); })</script>';

let dir: string;
let test: ShellUnderTest;
let view: View;

beforeAll(async () => {
  dir = await mkdtemp(join(tmpdir(), 'view-life-'));
  const program = join(dir, 'browser');
  const script = `#!/bin/sh
    case "$*" in *data/views*) echo $$ > '${dir}/pid'; [ -e '${dir}/broken' ] && exit 1;; esac
    exec "${findBrowser()}" "$@"`;
  await writeFile(program, script, { mode: 0o700 });
  await writeFile(join(dir, 'broken'), '');
  test = await startShell({ VEXEL_BROWSER_PATH: program });
  view = test.shell.views.create(test.window);
});

afterAll(async () => {
  await test.end();
  await rm(dir, { recursive: true });
});

it('reports once that there is no page, and loads the requested one on the next try', async () => {
  const reported: string[] = [];
  view.on('gone', () => reported.push('gone'));
  view.on('navigated', ({ url }) => reported.push(url));
  // No page has been requested yet, so nothing is reported.
  await expect.poll(() => existsSync(join(dir, 'pid'))).toBe(true);
  view.load(PAGE);
  await expect.poll(() => reported).toEqual(['gone']);
  await rm(join(dir, 'broken'));
  view.reload();
  await expect.poll(() => reported).toEqual(['gone', PAGE]);

  process.kill(Number(await readFile(join(dir, 'pid'), 'utf8')), 'SIGKILL');
  await expect.poll(() => reported).toEqual(['gone', PAGE, 'gone']);
  // The application reloads such a view whenever the user opens its tab. If the user leaves the tab and returns, the
  // second call finds a page that has no address yet.
  view.reload();
  view.reload();
  await expect.poll(() => reported[3]).toBe(PAGE);
});

it('can leave a page whose script never ends', async () => {
  const reported: string[] = [];
  view.on('gone', () => reported.push('gone'));
  view.on('navigated', ({ url }) => reported.push(url));
  view.load(ENDLESS);
  await expect.poll(() => reported).toHaveLength(1);
  view.load(PAGE);
  await expect.poll(() => reported).toEqual([ENDLESS, PAGE]);
});

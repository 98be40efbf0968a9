// Tests that the application can exit at any time, together with everything that it has started.
import { execFileSync } from 'node:child_process';
import { existsSync, readdirSync, readFileSync, writeFileSync } from 'node:fs';
import path from 'node:path';
import { setTimeout as delay } from 'node:timers/promises';
import type { Page } from 'playwright-core';
import { expect, it } from 'vitest';
import { provideConnectorResources } from '@/test/doubles/connectors/resources';
import { type Application, leftovers, startProcess } from './application';
import { beginChats, button, messages, promptField, replyTo, send, tabs, useChats } from './conversation';
import { openTerminal } from './workPanel';

const { dir, start } = useChats();
const clean = { code: 0, signal: null };

/** Creates a program that only SIGKILL can end. */
function provideStubborn(name: string): string {
  const file = path.join(dir(), name);
  writeFileSync(file, `#!/bin/sh\ntrap '' HUP INT TERM\nwhile [ -e "$0" ]; do sleep 0.1; done\n`, { mode: 0o755 });
  return file;
}
const isStarted = (program: string) => expect.poll(() => leftovers(program)).not.toEqual([]);
const noProcessIsLeft = () => expect.poll(() => leftovers(dir())).toEqual([]);

/** In the scene "run" the agent starts the command itself. In "terminal" it asks the application to start it. */
async function runInAgent(page: Page, command: string, scene: 'run' | 'terminal' = 'run'): Promise<void> {
  await send(page, `/script ${scene} ${command}`);
  await button(page, 'Allow once').click();
  await isStarted(command);
}

it('works and exits although it cannot print anything, as after its terminal was closed', async () => {
  const program = path.join(dir(), 'program');
  writeFileSync(program, `#!/bin/sh\nexec "${process.execPath}" dist/main/main.js >/dev/full 2>&1\n`, { mode: 0o755 });
  const app = await start({}, { program });
  await send(app.page, 'Hello');
  await replyTo(app.page, 'Hello').waitFor();
  expect(await app.quit()).toEqual(clean);
});

it('exits during a turn, a command, a terminal, a web page and a sign-in', async () => {
  const connector = path.join(dir(), 'connector.mjs');
  writeFileSync(connector, `process.on('SIGTERM', () => {}); setInterval(() => {}, 1000);`);
  const resources = provideConnectorResources(path.join(dir(), 'resources'), connector);
  const app = await start({}, { env: { VEXEL_TEST_CONNECTOR_RESOURCES: resources } });
  const { page } = app;
  await button(page, 'Open settings').click();
  await button(page, 'Connectors').click();
  await button(page, /^Gmail/).click();
  await button(page, 'Connect').click();
  await isStarted('index.js login');
  await button(page, 'Close').click();

  await page.getByRole('tab', { name: 'Code', exact: true }).click();
  // This moves itself to another process group.
  await runInAgent(page, `timeout 600 ${provideStubborn('command')}`);
  await openTerminal(page);
  const typed = provideStubborn('typed');
  await page.keyboard.type(`${typed}\n`);
  await isStarted(typed);
  await button(page, 'Open new tab').click();
  await page.getByRole('menuitem', { name: 'Browser' }).click();
  await page.getByRole('textbox', { name: 'Browser URL' }).fill('data:text/html,shown');
  await page.keyboard.press('Enter');
  await isStarted(path.join(dir(), 'data/views'));

  expect(await app.quit()).toEqual(clean);
  await noProcessIsLeft();
});

it('lets a command that the agent runs remove its lock file, and begins no other one', async () => {
  const files = ['index.lock', 'next', 'program'].map((name) => path.join(dir(), name));
  const [lock, next, program] = files as [string, string, string];
  const commit = `sh -c 'trap "rm ${lock}; exit" HUP; touch ${lock}; while :; do sleep 0.1; done'`;
  // Nobody reads its output any more when the agent has ended.
  writeFileSync(program, `#!/usr/bin/env -S bash -i\nexec 2>/dev/null\n${commit}\ntouch ${next}\n`, { mode: 0o755 });
  const app = await start();
  await runInAgent(app.page, program);
  await expect.poll(() => existsSync(lock)).toBe(true);
  expect(await app.quit()).toEqual(clean);
  expect([lock, next].filter(existsSync)).toEqual([]);
});

it('stops waiting for an agent that does not exit when the user quits a second time', async () => {
  const app = await start({ ignoreSigterm: true });
  await runInAgent(app.page, provideStubborn('command'), 'terminal');
  app.process.kill('SIGTERM');
  // Signals that arrive at almost the same time count as one.
  await delay(1_100);
  expect(await app.quit()).toEqual(clean);
  await noProcessIsLeft();
});

it('exits even if the login shell, which it asked for the PATH, hangs', async () => {
  const shell = provideStubborn('shell');
  const app = startProcess({ dir: dir(), env: { SHELL: shell } });
  await isStarted(shell);
  await isStarted(path.join(dir(), 'data/window'));
  app.child.kill('SIGTERM');
  expect(await app.ended).toEqual(clean);
  await noProcessIsLeft();
});

it('exits while files are read from a disk that no longer responds', async () => {
  // Opening a pipe that has no writer also blocks forever.
  const pipe = path.join(dir(), 'pipe');
  execFileSync('mkfifo', [pipe]);
  const preload = path.join(dir(), 'preload.mjs');
  writeFileSync(
    preload,
    `import { readFile } from 'node:fs/promises';
    process.on('SIGUSR2', () => void readFile(${JSON.stringify(pipe)}));`,
  );
  const app = await start({}, { env: { NODE_OPTIONS: `--import=${preload}` } });
  await send(app.page, 'Hello');
  await replyTo(app.page, 'Hello').waitFor();
  app.process.kill('SIGUSR2');
  expect(await app.quit()).toEqual({ code: null, signal: 'SIGKILL' });
  await noProcessIsLeft();
});

/**
 * Kills the application and its browser, as in a power failure, but only after the page's data has reached the disk.
 * Processes with `spared` in their command line aren't killed, but must end by themselves.
 */
async function killEverything({ page, process: main }: Application, spared = 'nothing of it'): Promise<void> {
  // The browser writes the page's data a little later, but in order. So everything is on the disk once this text is.
  const last = 'the last thing stored';
  await page.evaluate((text) => localStorage.setItem('last', text), last);
  const store = path.join(dir(), 'data/window/Default/Local Storage/leveldb');
  const isWritten = () => readdirSync(store).some((name) => readFileSync(path.join(store, name)).includes(last));
  await expect.poll(isWritten).toBe(true);

  const browsers = leftovers(dir()).filter((line) => !line.includes(spared));
  main.kill('SIGKILL');
  for (const line of browsers) process.kill(Number.parseInt(line, 10), 'SIGKILL');
  await expect.poll(() => leftovers(dir())).toEqual([]);
}

it('restores unsent text after it was killed with its window, and ends the command that it ran', async () => {
  const app = await start();
  const { page } = app;
  const command = provideStubborn('command');
  await runInAgent(page, command);
  await send(page, 'Mind the gap', 'Control+Enter');
  await messages(page).filter({ hasText: 'Mind the gap' }).waitFor();
  await promptField(page).fill('And the moon?');
  await killEverything(app, command);

  const next = await start();
  await expect.poll(() => promptField(next.page).innerText()).toBe('Mind the gap\nAnd the moon?');
  await next.page.reload();
  await promptField(next.page).getByText('And the moon?').waitFor();
  expect(await promptField(next.page).innerText()).toBe('Mind the gap\nAnd the moon?');
});

it('restores prompts that were sent or queued while their sessions could not be written', async () => {
  const slowDisk = path.join(dir(), 'slow');
  const preload = path.join(dir(), 'preload.mjs');
  writeFileSync(
    preload,
    `import { existsSync } from 'node:fs';
    import fs from 'node:fs/promises';
    const { rename } = fs;
    const isSlow = (file) => file.includes('sessions') && existsSync(${JSON.stringify(slowDisk)});
    fs.rename = (from, to) => (isSlow(to) ? new Promise(() => {}) : rename(from, to));`,
  );
  const script = { replies: { Wait: [{ gate: path.join(dir(), 'gate') }] } };
  const app = await start(script, { env: { NODE_OPTIONS: `--import=${preload}` } });
  const { page } = app;
  await beginChats(page, 'Quiet', 'Busy');
  await send(page, 'Wait');
  await expect.poll(() => app.prompts()).toContain('Wait');
  // A chat can't be opened until everything about its last turn is stored.
  await expect.poll(() => app.sessions().find(({ title }) => title === 'Quiet')?.status).toBe('review');
  writeFileSync(slowDisk, '');
  await send(page, 'Mind the gap');
  await page.getByText('1 queued').waitFor();
  await tabs(page).filter({ hasText: 'Quiet' }).click();
  await replyTo(page, 'Quiet').waitFor();
  await send(page, 'And the moon?');
  await messages(page).filter({ hasText: 'And the moon?' }).waitFor();
  await killEverything(app);

  const next = await start();
  for (const [chat, prompt] of [
    ['Quiet', 'And the moon?'],
    ['Busy', 'Mind the gap'],
  ] as const) {
    await tabs(next.page).filter({ hasText: chat }).click();
    await expect.poll(() => promptField(next.page).innerText()).toBe(prompt);
    expect(await messages(next.page).filter({ hasText: prompt }).count()).toBe(0);
  }
});

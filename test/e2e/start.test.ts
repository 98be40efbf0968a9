// The application as a whole: it starts, says what is wrong with its set-up, survives its page, and ends.
import { existsSync, mkdirSync, readdirSync, readFileSync, rmSync, symlinkSync, writeFileSync } from 'node:fs';
import path from 'node:path';
import { expect, test } from 'vitest';
import { startIngest } from '@/test/doubles/ingest/start';
import { useTempDir } from '../support/tempDir';
import { type Application, leftovers, SCRIPTED_AGENT, startProcess } from './application';
import { useLaunch } from './useLaunch';

const dir = useTempDir();
const launch = useLaunch();
const clean = { code: 0, signal: null };

const heading = (app: Application, name: string) => app.page.getByRole('heading', { name });
const application = (app: Application) => app.page.getByRole('banner');

test('starts only once, answers its own page alone, writes its log as JSON lines, and ends on SIGTERM', async () => {
  const app = await launch({ dir: dir() });
  await application(app).waitFor();
  const second = startProcess({ dir: dir(), args: ['vexel://oauth/callback?code=1&state=2'] });
  expect(await second.ended).toEqual(clean);
  expect(await app.page.evaluate(() => globalThis.vexel.ping())).toEqual({ ok: true, data: 'pong' });
  await app.page.goto('data:text/html,elsewhere');
  const refusal = { code: 'UNKNOWN', message: 'Invalid IPC sender for channel "ping"' };
  expect(await app.page.evaluate(() => globalThis.vexel.ping())).toEqual({ ok: false, error: refusal });
  expect(await app.quit()).toEqual(clean);
  const lines = readFileSync(path.join(app.dataDir, 'logs/main.log'), 'utf8').trim().split('\n');
  expect(lines.map((line) => JSON.parse(line) as { scope: string }).some(({ scope }) => scope === 'startup')).toBe(
    true,
  );
  await expect.poll(() => leftovers(dir())).toEqual([]);
});

test('ends with its window, and the next one stands where it stood, maximised if it was', async () => {
  const place = { left: 40, top: 30, width: 700, height: 500 };
  const bounds = async ({ page }: Application, change?: object) => {
    const browser = await page.context().newCDPSession(page);
    const { windowId } = await browser.send('Browser.getWindowForTarget');
    if (change) await browser.send('Browser.setWindowBounds', { windowId, bounds: change });
    return (await browser.send('Browser.getWindowBounds', { windowId })).bounds;
  };
  const first = await launch({ dir: dir() });
  await bounds(first, place);
  await expect.poll(() => readFileSync(path.join(dir(), 'data/state.json'), 'utf8')).toContain('"width": 700');
  await bounds(first, { windowState: 'maximized' });
  await expect.poll(() => readFileSync(path.join(dir(), 'data/state.json'), 'utf8')).toContain('"isMaximized": true');
  await first.page.close();
  expect(await first.ended).toEqual(clean);

  const second = await launch({ dir: dir() });
  await expect.poll(() => bounds(second)).toMatchObject({ windowState: 'maximized' });
  await expect.poll(() => bounds(second, { windowState: 'normal' })).toMatchObject({ ...place, windowState: 'normal' });
  await second.quit();
});

/** The editor, the terminal, diagrams, and previews of files: each by a text that is found in no other script. */
const LATER_LIBRARIES = [
  'monaco-aria-container',
  'xterm-screen',
  'registerLayoutLoaders',
  'pdfjsLib',
  'pptx_parser_bg',
  'anydoc_wasm_bg',
  'sharedStrings',
  'UndetectableDelimiter',
  'sortDescFirst',
];
const TELEMETRY_CLIENTS = ['BrowserTracing', '$identify'];

test('starts without the libraries that what is opened later needs, and paints before it loads those that report', async () => {
  const ingest = await startIngest(path.join(dir(), 'ingest'));
  try {
    const app = await launch({ dir: dir(), env: ingest.env });
    await application(app).waitFor();
    const assets = path.join(import.meta.dirname, '../../dist/ui/assets');
    const scripts = readdirSync(assets).filter((name) => name.endsWith('.js'));
    const holders = (text: string) => {
      const found = scripts.filter((name) => readFileSync(path.join(assets, name), 'utf8').includes(text));
      expect(found, text).not.toEqual([]);
      return found;
    };
    const fetched = () =>
      app.page.evaluate(() => {
        const paintedAt = performance.getEntriesByName('first-contentful-paint')[0]!.startTime;
        return performance.getEntriesByType('resource').map(({ name, startTime }) => ({
          name: new URL(name).pathname.replace('/assets/', ''),
          isBeforePaint: startTime < paintedAt,
        }));
      });
    const clients = TELEMETRY_CLIENTS.flatMap(holders).map((name) => ({ name, isBeforePaint: false }));
    await expect.poll(fetched).toEqual(expect.arrayContaining(clients));
    const names = (await fetched()).map(({ name }) => name);
    for (const text of LATER_LIBRARIES)
      expect(
        holders(text).filter((name) => names.includes(name)),
        text,
      ).toEqual([]);
  } finally {
    await ingest.stop();
  }
});

test('says that its agent is missing or its configuration broken, and goes on when that is mended', async () => {
  const agent = path.join(dir(), 'vexel');
  const app = await launch({ dir: dir(), env: { VEXEL_CLI_PATH: agent } });
  await heading(app, 'Vexel CLI not found').waitFor();
  await app.page.getByText(`${agent} does not exist`).waitFor();
  expect(app.output()).not.toContain('spawn attempt');
  symlinkSync(SCRIPTED_AGENT, agent);
  await app.page.getByRole('button', { name: 'Retry' }).click();
  await application(app).waitFor();

  const file = path.join(app.dataDir, 'config.json');
  const original = readFileSync(file, 'utf8');
  writeFileSync(file, JSON.stringify({ ...JSON.parse(original), debug: true }));
  await expect
    .poll(() => app.page.evaluate(() => globalThis.vexel.getConfig()))
    .toMatchObject({ ok: true, data: { debug: true } });

  writeFileSync(file, '{ "debug": tru');
  await heading(app, 'The configuration file can’t be read').waitFor();
  expect(await app.page.getByText(/JSON/).first().textContent()).toContain('JSON');
  expect(readFileSync(file, 'utf8')).toBe('{ "debug": tru');

  writeFileSync(file, original);
  await application(app).waitFor();
  await app.quit();
});

test('brings a crashed page back three times, then offers to reload it', async () => {
  const app = await launch({ dir: dir() });
  for (const attempt of [1, 2, 3, 4]) {
    const crash = await app.page.context().newCDPSession(app.page);
    void crash.send('Page.crash').catch(() => {});
    const expected = attempt < 4 ? `attempt=${attempt}) reloading renderer` : 'showing renderer crash page';
    await expect.poll(app.output).toContain(expected);
    app.page = await app.attach();
    if (attempt < 4) await application(app).waitFor();
  }
  await heading(app, 'Vexel Tavrin stopped rendering').waitFor();
  await app.page.getByRole('link', { name: 'Reload Vexel Tavrin' }).click();
  await application(app).waitFor();
  await app.quit();
});

test('ends when the window’s program is frozen, leaving nothing behind', async () => {
  const frozen = await launch({ dir: dir() });
  for (const line of leftovers(path.join(dir(), 'data', 'window'))) process.kill(Number.parseInt(line, 10), 'SIGSTOP');
  expect(await frozen.quit()).toEqual(clean);
  await expect.poll(() => leftovers(dir())).toEqual([]);
});

test('a quit during the start leaves it at that: no agent is started any more', async () => {
  const slowShell = path.join(dir(), 'shell');
  const goOn = path.join(dir(), 'go-on');
  const record = path.join(dir(), 'record');
  writeFileSync(slowShell, `#!/bin/sh\nuntil [ -e ${goOn} ]; do sleep 0.05; done\necho $PATH\n`, { mode: 0o755 });
  const app = startProcess({ dir: dir(), env: { SHELL: slowShell, VEXEL_SCRIPT_RECORD: record } });
  // Listed once: while the browser's wrapper script becomes the browser, its process has no command line for a moment.
  let windowProcesses: string[] = [];
  const listWindow = () => (windowProcesses = leftovers(path.join(dir(), 'data', 'window')));
  await expect.poll(listWindow).not.toEqual([]);
  // A frozen window keeps the exit waiting for long enough.
  process.kill(Number.parseInt(windowProcesses[0]!, 10), 'SIGSTOP');
  app.child.kill('SIGTERM');
  writeFileSync(goOn, '');
  expect(await app.ended).toEqual(clean);
  expect(existsSync(record)).toBe(false);
});

test('tells what the start could not read or make, and starts all the same', async () => {
  // A notice stays as long as it takes to read it. With a long path in it, a busy machine finds it in time.
  const folder = path.join(dir(), 'long'.repeat(50));
  const dialogs = path.join(dir(), 'dialogs');
  const dataDir = path.join(folder, 'data/app-data');
  mkdirSync(dataDir, { recursive: true });
  for (const name of ['projects.json', 'scheduled-tasks.json']) writeFileSync(path.join(dataDir, name), '{ "a": ');
  writeFileSync(path.join(dataDir, 'sessions'), 'a file where the folder should be');
  const app = await launch({ dir: folder, env: { VEXEL_TEST_DIALOGS: dialogs } });
  // Both show at once and leave by themselves, so neither may wait for the other to be found.
  await Promise.all([
    app.page.getByText(/The projects could not be read.*projects\.unreadable/).waitFor(),
    app.page.getByText(/The scheduled tasks could not be read.*\.corrupt/).waitFor(),
  ]);
  await application(app).waitFor();
  expect(JSON.parse(readFileSync(`${dialogs}.log`, 'utf8'))).toMatchObject({ title: 'Vexel — Migration Warning' });
});

test('a data directory that can’t be used ends the start with its reason', async () => {
  rmSync(dir(), { recursive: true });
  writeFileSync(dir(), 'a file where the folder should be');
  const failed = startProcess({ dir: `${dir()}-home`, env: { VEXEL_USER_DATA_DIR: dir() } });
  expect(await failed.ended).toEqual({ code: 1, signal: null });
  expect(failed.output()).toContain('failed to start');
  rmSync(`${dir()}-home`, { recursive: true, force: true });
});

// Tests the application as a whole: it starts, reports problems with its setup, survives a crashed page, and exits.
import { existsSync, mkdirSync, readdirSync, readFileSync, rmSync, symlinkSync, writeFileSync } from 'node:fs';
import path from 'node:path';
import { expect, test } from 'vitest';
import { CONFIG_SCHEMA_VERSION } from '@/shared/types/config';
import { startIngest } from '@/test/doubles/ingest/start';
import { useTempDir } from '../support/tempDir';
import { type Application, leftovers, SCRIPTED_AGENT, startProcess } from './application';
import { useLaunch } from './useLaunch';

/**
 * Each test runs the built application in a temporary folder and judges it from outside: by its
 * page, its files, its output and its exit code. `launch` gives an application with a page to
 * drive, while `startProcess` is for runs that are followed just by their process. The folder also
 * identifies the processes: `leftovers` lists those that belong to a path, which shows whether
 * anything outlived the exit.
 */
const dir = useTempDir();
const launch = useLaunch();
/**
 * The process ended by itself with success. If a signal had killed it, `code` would be null and
 * `signal` would hold the name.
 */
const clean = { code: 0, signal: null };

const heading = (app: Application, name: string) => app.page.getByRole('heading', { name });
/**
 * Takes the application and not its page, because the crash test replaces `app.page`. A locator
 * made earlier would stay tied to the crashed page.
 */
const application = (app: Application) => app.page.getByRole('banner');

test('starts only once, answers only its own page, writes its log as JSON lines, and exits on SIGTERM', async () => {
  const app = await launch({ dir: dir() });
  await application(app).waitFor();
  // The folder is the same as that of the running application, so this process must hand over and
  // end, while the first one still answers the ping below.
  const second = startProcess({ dir: dir(), args: ['vexel://oauth/callback?code=1&state=2'] });
  expect(await second.ended).toEqual(clean);
  expect(await app.page.evaluate(() => globalThis.vexel.ping())).toEqual({ ok: true, data: 'pong' });
  // The bridge object still exists on the foreign page, so the call can be made. The refusal has
  // to come from the receiving side, which looks at the sender.
  await app.page.goto('data:text/html,elsewhere');
  const refusal = { code: 'UNKNOWN', message: 'Invalid IPC sender for channel "ping"' };
  expect(await app.page.evaluate(() => globalThis.vexel.ping())).toEqual({ ok: false, error: refusal });
  expect(await app.quit()).toEqual(clean);
  // `trim` removes the last line break, which would otherwise leave an empty line that
  // `JSON.parse` rejects. Every line is parsed before `some` looks at the scopes, so a single line
  // that isn't JSON fails the test.
  const lines = readFileSync(path.join(app.dataDir, 'logs/main.log'), 'utf8').trim().split('\n');
  expect(lines.map((line) => JSON.parse(line) as { scope: string }).some(({ scope }) => scope === 'startup')).toBe(
    true,
  );
  await expect.poll(() => leftovers(dir())).toEqual([]);
});

test("exits with its window, and restores the window's place and maximised state on the next start", async () => {
  const place = { left: 40, top: 30, width: 700, height: 500 };
  // Applies the change, if there is one, and returns the bounds that hold afterwards.
  const bounds = async ({ page }: Application, change?: object) => {
    const browser = await page.context().newCDPSession(page);
    const { windowId } = await browser.send('Browser.getWindowForTarget');
    if (change) await browser.send('Browser.setWindowBounds', { windowId, bounds: change });
    return (await browser.send('Browser.getWindowBounds', { windowId })).bounds;
  };
  const first = await launch({ dir: dir() });
  await bounds(first, place);
  // The normal size must be on disk before the window is maximised. Otherwise the last check
  // couldn't tell whether it had been kept.
  await expect.poll(() => readFileSync(path.join(dir(), 'data/state.json'), 'utf8')).toContain('"width": 700');
  await bounds(first, { windowState: 'maximized' });
  await expect.poll(() => readFileSync(path.join(dir(), 'data/state.json'), 'utf8')).toContain('"isMaximized": true');
  await first.page.close();
  expect(await first.ended).toEqual(clean);

  const second = await launch({ dir: dir() });
  await expect.poll(() => bounds(second)).toMatchObject({ windowState: 'maximized' });
  // Each poll asks for the normal state again and then compares. The window must return to the
  // place from the first run, not to a default one.
  await expect.poll(() => bounds(second, { windowState: 'normal' })).toMatchObject({ ...place, windowState: 'normal' });
  await second.quit();
});

/** The editor, the terminal, diagrams, and previews of files. Each text is found only in the script of its library. */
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

test('starts without the libraries that are needed later, and loads those for reports after painting', async () => {
  const ingest = await startIngest(path.join(dir(), 'ingest'));
  try {
    const app = await launch({ dir: dir(), env: ingest.env });
    await application(app).waitFor();
    const assets = path.join(import.meta.dirname, '../../dist/ui/assets');
    const scripts = readdirSync(assets).filter((name) => name.endsWith('.js'));
    // Finds scripts by their content, not by their file names. A text that no script contains
    // fails here; otherwise an outdated entry would make the check for later libraries pass
    // without testing anything.
    const holders = (text: string) => {
      const found = scripts.filter((name) => readFileSync(path.join(assets, name), 'utf8').includes(text));
      expect(found, text).not.toEqual([]);
      return found;
    };
    const fetched = () =>
      app.page.evaluate(() => {
        const paintedAt = performance.getEntriesByName('first-contentful-paint')[0]!.startTime;
        // Reduces "/assets/a.js" to "a.js", so that the names can be compared with those read from
        // the folder.
        return performance.getEntriesByType('resource').map(({ name, startTime }) => ({
          name: new URL(name).pathname.replace('/assets/', ''),
          isBeforePaint: startTime < paintedAt,
        }));
      });
    // `isBeforePaint: false` is part of the expected entries. A client that was fetched before the
    // paint never matches, and the poll runs out.
    const clients = TELEMETRY_CLIENTS.flatMap(holders).map((name) => ({ name, isBeforePaint: false }));
    await expect.poll(fetched).toEqual(expect.arrayContaining(clients));
    // Read after the clients have arrived, so that the list also covers what is loaded shortly
    // after the start.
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

test('reports a missing agent or a broken configuration, and continues after the repair', async () => {
  const agent = path.join(dir(), 'vexel');
  const file = path.join(dir(), 'data/app-data/config.json');
  const original = JSON.stringify({
    configVersion: CONFIG_SCHEMA_VERSION,
    preferences: { analytics: { deviceId: 'known' } },
    welcomeProbeShown: true,
  });
  // The application would otherwise create this file, and search for the agent again shortly after that. If it found
  // the agent, "Retry" would disappear before the click.
  mkdirSync(path.dirname(file), { recursive: true });
  writeFileSync(file, original);
  const app = await launch({ dir: dir(), env: { VEXEL_CLI_PATH: agent } });
  await heading(app, 'Vexel CLI not found').waitFor();
  await app.page.getByText(`${agent} does not exist`).waitFor();
  // The missing file has to be noticed beforehand, without trying to run it.
  expect(app.output()).not.toContain('spawn attempt');
  symlinkSync(SCRIPTED_AGENT, agent);
  await app.page.getByRole('button', { name: 'Retry' }).click();
  await application(app).waitFor();

  // Waiting for the new value shows that the running application follows the file, before the next
  // step breaks it.
  writeFileSync(file, JSON.stringify({ ...JSON.parse(original), debug: true }));
  await expect
    .poll(() => app.page.evaluate(() => globalThis.vexel.getConfig()))
    .toMatchObject({ ok: true, data: { debug: true } });

  writeFileSync(file, '{ "debug": tru');
  await heading(app, "The configuration file can't be read").waitFor();
  expect(await app.page.getByText(/JSON/).first().textContent()).toContain('JSON');
  // The broken file must stay exactly as it was. Replacing it with defaults would destroy settings
  // that the user could still repair.
  expect(readFileSync(file, 'utf8')).toBe('{ "debug": tru');

  writeFileSync(file, original);
  await application(app).waitFor();
  await app.quit();
});

test('reloads a crashed page three times, then offers to reload it', async () => {
  const app = await launch({ dir: dir() });
  for (const attempt of [1, 2, 3, 4]) {
    const crash = await app.page.context().newCDPSession(app.page);
    // The crashing page may never answer this command, so the call isn't awaited and its rejection
    // is ignored.
    void crash.send('Page.crash').catch(() => {});
    // The number in the text ties each round to its own crash: in round 2, the line with
    // "attempt=1" from the round before doesn't match. The fourth crash must lead to the crash
    // page, which has no banner to wait for.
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

test("exits if the window's program is frozen, and leaves no processes running", async () => {
  const frozen = await launch({ dir: dir() });
  // Each line starts with a process id, which `parseInt` reads up to the first other character. A
  // process can't catch or ignore SIGSTOP, so the window can't react to the request to quit.
  for (const line of leftovers(path.join(dir(), 'data', 'window'))) process.kill(Number.parseInt(line, 10), 'SIGSTOP');
  expect(await frozen.quit()).toEqual(clean);
  await expect.poll(() => leftovers(dir())).toEqual([]);
});

test('starts no agent if it is quit during startup', async () => {
  const slowShell = path.join(dir(), 'shell');
  const continueFile = path.join(dir(), 'go-on');
  const record = path.join(dir(), 'record');
  // JavaScript fills in `continueFile`, but `$PATH` has no braces and is left to the shell. The
  // script holds up the startup until that file exists.
  writeFileSync(slowShell, `#!/bin/sh\nuntil [ -e ${continueFile} ]; do sleep 0.05; done\necho $PATH\n`, {
    mode: 0o755,
  });
  const app = startProcess({ dir: dir(), env: { SHELL: slowShell, VEXEL_SCRIPT_RECORD: record } });
  // Keep the first list that isn't empty. A second one might be: while the browser's wrapper script becomes the
  // browser, the process briefly has no command line.
  let windowProcesses: string[] = [];
  // The assignment is also the returned value, so the list that ends the poll is the one that is
  // kept.
  const listWindow = () => (windowProcesses = leftovers(path.join(dir(), 'data', 'window')));
  await expect.poll(listWindow).not.toEqual([]);
  // The exit waits for the frozen window, which gives a wrongly started agent enough time to appear.
  process.kill(Number.parseInt(windowProcesses[0]!, 10), 'SIGSTOP');
  // The order matters: the request to quit comes first, and the shell is released after it. The
  // startup thus gets its answer when the exit has already been requested.
  app.child.kill('SIGTERM');
  writeFileSync(continueFile, '');
  expect(await app.ended).toEqual(clean);
  expect(existsSync(record)).toBe(false);
});

test('reports what it could not read or create during startup, and starts anyway', async () => {
  // A notice stays for as long as it takes to read. The long path makes that long enough for a busy machine.
  const folder = path.join(dir(), 'long'.repeat(50));
  const dialogs = path.join(dir(), 'dialogs');
  const dataDir = path.join(folder, 'data/app-data');
  mkdirSync(dataDir, { recursive: true });
  for (const name of ['projects.json', 'scheduled-tasks.json']) writeFileSync(path.join(dataDir, name), '{ "a": ');
  // A file with this name prevents the folder from being created.
  writeFileSync(path.join(dataDir, 'sessions'), 'a file where the folder should be');
  const app = await launch({ dir: folder, env: { VEXEL_TEST_DIALOGS: dialogs } });
  // Both notices appear at the same time and disappear by themselves, so look for them at the same time.
  await Promise.all([
    app.page.getByText(/The list of projects could not be read.*projects\.unreadable/).waitFor(),
    app.page.getByText(/The scheduled tasks could not be read.*\.corrupt/).waitFor(),
  ]);
  await application(app).waitFor();
  // The whole log is parsed as one JSON value, so a second dialog written after the first would
  // fail here too.
  expect(JSON.parse(readFileSync(`${dialogs}.log`, 'utf8'))).toMatchObject({ title: 'Vexel — Migration Warning' });
});

test('reports why it cannot start if the data folder is unusable', async () => {
  rmSync(dir(), { recursive: true });
  writeFileSync(dir(), 'a file where the folder should be');
  // The data folder is now a file, so the process gets a separate folder beside it. That one lies
  // outside the temporary folder and is removed at the end.
  const failed = startProcess({ dir: `${dir()}-home`, env: { VEXEL_USER_DATA_DIR: dir() } });
  expect(await failed.ended).toEqual({ code: 1, signal: null });
  expect(failed.output()).toContain('failed to start');
  rmSync(`${dir()}-home`, { recursive: true, force: true });
});

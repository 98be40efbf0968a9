/*
 * Installs connector runtimes for real, in child processes, but with a fake installer script in a
 * temporary folder. `beforeEach` builds the folder layout of a packaged application, and each test
 * then writes the script that it needs with `provideInstaller`. The script logs its arguments and
 * environment to the file `runs`, so the tests can check how often and how it was started. The
 * last group starts processes that ignore SIGTERM, to check that they are killed together with
 * their children.
 */
import fs from 'node:fs';
import path from 'node:path';
import { setTimeout as delay } from 'node:timers/promises';
import { afterEach, beforeEach, describe, expect, it, vi } from 'vitest';
import { endDependents } from '@/main/core/processGroup';
import { setInstallation } from '@/main/sessionProvider/process/harnessLaunch';
import { isRunning } from '@/test/support/processes';
import { useTempDir } from '@/test/support/tempDir';
import { ATLASSIAN_RUNTIME, ensureConnectorRuntime, installedEntryPath, SLACK_RUNTIME } from './connectorRuntimes';

const dir = useTempDir();
const at = (...names: string[]) => path.join(dir(), ...names);
const runtimes = (...names: string[]) => at('data/connector-runtime', ...names);
const binDir = () => at('res/node-bin', `${process.platform}-${process.arch}`);
/**
 * One line for each start of the fake installer. Reading throws if it has not run yet.
 */
const runs = () => fs.readFileSync(at('runs'), 'utf8').trim().split('\n');

/** Creates a fake installer, which runs the code in `work` in the folder of the installation. */
function provideInstaller(work: string): void {
  // This is source text that the child process evaluates, so it records the environment that the
  // installer really receives.
  const said = 'process.argv.slice(2).join(" ") + "|" + process.env.PATH + "|" + process.env.npm_config_cache';
  fs.writeFileSync(
    at('res/npm-bin/bin/npm-cli.js'),
    `const fs = require('node:fs');\nfs.appendFileSync(${JSON.stringify(at('runs'))}, ${said} + "\\n");\n${work}`,
  );
  // Delete the application's copy of the installer, so that it is created again.
  fs.rmSync(at('data/npm-runtime'), { recursive: true, force: true });
}
/**
 * The path is relative, and the installer runs in the temporary folder, so the package lands
 * there. An empty folder is enough, because only its existence is checked.
 */
const installs = `fs.mkdirSync('node_modules/mcp-remote', { recursive: true });`;

beforeEach(() => {
  for (const name of [binDir(), at('res/npm-bin/bin'), at('res/npm-bin/npm_deps'), at('data')])
    fs.mkdirSync(name, { recursive: true });
  // The tests' own Node.js plays the part of the one that comes with the application.
  fs.symlinkSync(process.execPath, path.join(binDir(), 'node'));
  const places = { resourcesPath: at('res'), appPath: dir(), userDataDir: at('data') };
  setInstallation({ isPackaged: true, version: '1.0.0', ...places });
});
afterEach(() => {
  // Runs even after a failed test, so that a fake clock doesn't leak into the next one.
  vi.useRealTimers();
  vi.unstubAllEnvs();
});

it('installs only once for simultaneous calls, and again only for another version', async () => {
  vi.stubEnv('PATH', '/mine');
  provideInstaller(installs);
  // Remains of an interrupted installation. The next one for `atlassian` must delete this folder
  // but leave the `slack` folder alone, since another runtime may be installing there.
  fs.mkdirSync(runtimes('atlassian.tmp-123-4/node_modules'), { recursive: true });
  fs.mkdirSync(runtimes('slack.tmp-123-5'));
  expect(() => installedEntryPath(ATLASSIAN_RUNTIME, 'dist/proxy.js')).toThrow(
    `connector runtime "atlassian" is not installed (${runtimes('atlassian')})`,
  );

  // Both calls start before either finishes, so the second has to join the first. The log below
  // must then contain a single run.
  const [first, second] = await Promise.all([1, 2].map(() => ensureConnectorRuntime(ATLASSIAN_RUNTIME)));
  expect([first, second]).toEqual([runtimes('atlassian'), runtimes('atlassian')]);
  expect(await ensureConnectorRuntime(ATLASSIAN_RUNTIME)).toBe(first);
  expect(installedEntryPath(ATLASSIAN_RUNTIME, 'dist/proxy.js')).toBe(
    runtimes('atlassian/node_modules/mcp-remote/dist/proxy.js'),
  );
  // The 1 comes from a counter in the module that goes up with each installation, so this has to
  // be the first test that installs something.
  const prefix = runtimes(`atlassian.tmp-${process.pid}-1`);
  expect(runs()).toEqual([
    `install --prefix ${prefix} --no-audit --no-fund --no-save mcp-remote@0.15.1|${binDir()}:/mine|${at('data/npm-cache-connector')}`,
  ]);
  expect(fs.readdirSync(runtimes())).toEqual(['atlassian', 'slack.tmp-123-5']);

  // The marker must equal the spec exactly. One extra newline makes the runtime count as outdated,
  // which stands in for a change of version.
  fs.appendFileSync(runtimes('atlassian/.vexel-connector-version'), '\n');
  expect(() => installedEntryPath(ATLASSIAN_RUNTIME, 'dist/proxy.js')).toThrow('is not installed');
  await ensureConnectorRuntime(ATLASSIAN_RUNTIME);
  expect(runs()).toHaveLength(2);
});

// The first installer exits with 0 but creates nothing. The second writes 2,001 characters, of
// which the last 2,000 are kept, so the "x" is dropped; "é" takes two bytes, so a chunk may end in
// the middle of one. The third is killed by a signal, which gives the status null and no error
// output.
it.each([
  ['leaves nothing behind', '', 'connector runtime install produced no mcp-remote tree'],
  [
    'reports a long error',
    `${installs} process.stderr.write('x' + 'é'.repeat(2000), () => process.exit(1));`,
    `connector runtime install failed (mcp-remote@0.15.1, exit 1): ${'é'.repeat(2000)}`,
  ],
  ['dies', `process.kill(process.pid, 'SIGKILL')`, 'connector runtime install failed (mcp-remote@0.15.1, exit null)'],
])('keeps the previous runtime if the installer %s, and can try again', async (_name, work, message) => {
  fs.mkdirSync(runtimes('atlassian'), { recursive: true });
  fs.writeFileSync(runtimes('atlassian/.vexel-connector-version'), 'mcp-remote@0.1.0');
  provideInstaller(work);
  // An `Error` object makes `toThrow` compare the whole message, where a string would also match a
  // part of it.
  await expect(ensureConnectorRuntime(ATLASSIAN_RUNTIME)).rejects.toThrow(new Error(message));
  // The temporary folder is gone, and the old runtime is still there with its marker, because it
  // is only replaced after a successful installation.
  expect(fs.readdirSync(runtimes())).toEqual(['atlassian']);
  expect(fs.readFileSync(runtimes('atlassian/.vexel-connector-version'), 'utf8')).toBe('mcp-remote@0.1.0');
  // A failed run must not be remembered, or this call would receive the same rejection again.
  provideInstaller(installs);
  await expect(ensureConnectorRuntime(ATLASSIAN_RUNTIME)).resolves.toBe(runtimes('atlassian'));
});

it('reports that Node.js is missing', async () => {
  provideInstaller(installs);
  fs.rmSync(path.join(binDir(), 'node'));
  await expect(ensureConnectorRuntime(SLACK_RUNTIME)).rejects.toThrow(
    /^connector runtime install spawn failed \(slack-mcp-server@1\.3\.0\): .*ENOENT/,
  );
});

describe('an installer that hangs and ignores signals', () => {
  const hangs = 'setInterval(() => {}, 1000)';

  /** Returns the id of a process that the installer has started. */
  async function start() {
    // The helper prints "up" after it has set its signal handler, and its id is written only then.
    // A test therefore can't send a signal before the helper ignores it.
    provideInstaller(`process.on('SIGTERM', () => {});
const helper = ['-e', "process.on('SIGTERM', () => {}); console.error('up'); ${hangs}"];
const child = require('node:child_process').spawn(process.execPath, helper, { stdio: ['ignore', 'ignore', 'pipe'] });
child.stderr.once('data', () => fs.writeFileSync(${JSON.stringify(at('started'))}, String(child.pid)));
${hangs};`);
    const install = ensureConnectorRuntime(ATLASSIAN_RUNTIME);
    // The installation may reject before the test looks at it. This handler prevents an unhandled
    // rejection, and the returned promise still rejects for the test.
    install.catch(() => {});
    // Gives 0 while the file is missing, and also while it exists without content, so the loop
    // goes on until the id can be read.
    const helper = () => (fs.existsSync(at('started')) ? Number(fs.readFileSync(at('started'), 'utf8')) : 0);
    // `expect.poll` would advance the fake clock.
    while (helper() === 0) await delay(10);
    return { install, helper: helper() };
  }

  it('ends with the application, including the processes that it has started', async () => {
    const { install, helper } = await start();
    endDependents();
    // The installer handles SIGTERM, so the status null shows that a stronger signal ended it.
    await expect(install).rejects.toThrow('exit null');
    await expect.poll(() => isRunning(helper)).toBe(false);
  });

  it('times out after ten minutes, and is killed two seconds later', async () => {
    // Has to come before `start`, so that the installation's timer uses the fake clock.
    vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout'] });
    const { install, helper } = await start();
    vi.advanceTimersByTime(600_000);
    // The caller gets the error at the timeout itself and doesn't wait for the processes to end.
    await expect(install).rejects.toThrow('connector runtime install timed out after 600000ms: mcp-remote@0.15.1');
    // One millisecond short of the two seconds, the helper has survived SIGTERM. The next step
    // completes them.
    vi.advanceTimersByTime(1_999);
    expect(isRunning(helper)).toBe(true);
    vi.advanceTimersByTime(1);
    // Polls, because the process disappears a moment after the signal is sent.
    await expect.poll(() => isRunning(helper)).toBe(false);
  });
});

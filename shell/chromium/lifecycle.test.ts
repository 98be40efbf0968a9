// Whole processes that start, end and are killed: nothing may be left behind, and nothing happens twice.
import { execFileSync, spawn, spawnSync, type ChildProcess } from 'node:child_process';
import { existsSync, mkdirSync, mkdtempSync, readFileSync, rmSync, symlinkSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { fileURLToPath } from 'node:url';
import { afterAll, beforeAll, beforeEach, expect, it, onTestFinished } from 'vitest';
import { bundleProgram } from '@/test/support/bundleProgram';
import { buildScripts } from './testing/shellUnderTest';

const dir = mkdtempSync(join(tmpdir(), 'lifecycle-test-'));
let program = '';
let bridge = '';
let userDataDir = '';
let runs = 0;

interface Run {
  child: ChildProcess;
  said: unknown[][];
  errors: string;
  exited: Promise<number | null>;
}

function start(env: Record<string, string | undefined> = {}, ...args: string[]): Run {
  const child = spawn(process.execPath, [program, userDataDir, bridge, ...args], {
    env: { ...process.env, VEXEL_HEADLESS: '1', VEXEL_DEBUG_PORT: undefined, ...env },
    stdio: ['ignore', 'pipe', 'pipe'],
  });
  // A test that fails would leave it running.
  onTestFinished(() => void child.kill('SIGKILL'));
  const run: Run = { child, said: [], errors: '', exited: new Promise((settle) => child.once('exit', settle)) };
  child.stdout.setEncoding('utf8').on('data', (text: string) =>
    run.said.push(
      ...text
        .trim()
        .split('\n')
        .map((line) => JSON.parse(line) as unknown[]),
    ),
  );
  child.stderr.setEncoding('utf8').on('data', (text: string) => (run.errors += text));
  return run;
}

async function startRunning(env: Record<string, string> = {}): Promise<Run & { browser: number }> {
  const run = start(env);
  await expect.poll(() => run.said, { message: run.errors }).toContainEqual(['running', expect.any(Number)]);
  return { ...run, browser: run.said.find(([what]) => what === 'running')![1] as number };
}

const processesLeft = () =>
  execFileSync('ps', ['-eo', 'args='], { encoding: 'utf8' })
    .split('\n')
    .filter((line) => line.includes(userDataDir));

beforeAll(async () => {
  program = await bundleProgram(fileURLToPath(new URL('./testing/app.ts', import.meta.url)), dir, 'app');
  bridge = (await buildScripts(dir)).bridgeScriptPath;
});
beforeEach(() => {
  userDataDir = join(dir, `data-${(runs += 1)}`);
});
afterAll(() => rmSync(dir, { recursive: true, force: true, maxRetries: 5 }));

it.each<[string, (run: Run & { browser: number }) => void]>([
  ['a signal, as terminal and starter both pass it on', ({ child }) => [child.kill('SIGINT'), child.kill('SIGTERM')]],
  [
    'a logout, which closes the window before it sends its signal',
    ({ child, browser }) => [process.kill(browser, 'SIGTERM'), setTimeout(() => child.kill('SIGTERM'), 300)],
  ],
  ['the browser ending by itself', ({ browser }) => process.kill(browser, 'SIGTERM')],
  ['the browser being killed', ({ browser }) => process.kill(browser, 'SIGKILL')],
  [
    'a signal while the browser is frozen',
    ({ child, browser }) => [process.kill(browser, 'SIGSTOP'), child.kill('SIGTERM')],
  ],
])('quits once and leaves nothing behind after %s', async (_what, end) => {
  const run = await startRunning();
  end(run);
  await expect(run.exited).resolves.toBe(0);
  expect(run.said.filter(([what]) => what === 'quit')).toHaveLength(1);
  await expect.poll(processesLeft).toEqual([]);
});

it('hands a second start over to the first, and starts anew after one that was killed or is ending', async () => {
  const first = await startRunning();
  const second = start({}, 'vexel://oauth/callback?code=1');
  await expect(second.exited).resolves.toBe(0);
  expect(second.said).toEqual([['refused']]);
  await expect.poll(() => first.said).toContainEqual(['second', 'vexel://oauth/callback?code=1', process.cwd()]);

  // The killed one leaves its socket behind, and a frozen browser that still holds the profile.
  process.kill(first.browser, 'SIGSTOP');
  first.child.kill('SIGKILL');
  await first.exited;
  const third = await startRunning();
  // Whoever starts it again while it ends gets a window all the same.
  third.child.kill('SIGTERM');
  await expect.poll(() => third.said).toContainEqual(['quit']);
  const fourth = await startRunning();
  expect(third.child.exitCode).toBe(0);
  fourth.child.kill('SIGTERM');
  await fourth.exited;
  await expect.poll(processesLeft).toEqual([]);
});

it('starts after a power failure that came before the computer got another name', async () => {
  mkdirSync(join(userDataDir, 'window'), { recursive: true });
  symlinkSync('former-name-4242', join(userDataDir, 'window', 'SingletonLock'));
  const run = await startRunning();
  run.child.kill('SIGTERM');
  await expect(run.exited).resolves.toBe(0);
});

it('starts a successor that outlives it', async () => {
  const successor = join(dir, "the successor's launcher");
  const record = `${successor}.txt`;
  const command = [process.execPath, program, userDataDir, bridge].map((word) => `'${word}'`).join(' ');
  writeFileSync(successor, `#!/bin/sh\ncd '${process.cwd()}'\necho $$ > "$0.pid"\nexec ${command} > "$0.txt"\n`, {
    mode: 0o700,
  });
  // It is nobody's child any more.
  const end = (signal: string) => spawnSync('sh', ['-c', `kill -${signal} $(cat "$0")`, `${successor}.pid`]);
  onTestFinished(() => void end('KILL'));
  const first = await startRunning({ SUCCESSOR: successor });
  first.child.kill('SIGUSR2');
  await expect(first.exited).resolves.toBe(0);
  await expect.poll(() => existsSync(record) && readFileSync(record, 'utf8')).toContain('running');
  end('TERM');
  await expect.poll(processesLeft).toEqual([]);
});

it('leaves a start to the version that an update has installed meanwhile', async () => {
  const installation = join(dir, 'installation');
  mkdirSync(installation);
  writeFileSync(join(installation, 'vexel-tavrin'), `#!/bin/sh\necho "$1" > "$0.txt"\n`, { mode: 0o700 });
  // The path by which it is started leads to another program than the one that it says it is.
  const run = start({ INSTALLATION: installation });
  await expect(run.exited).resolves.toBe(0);
  expect(run.said).toEqual([['refused']]);
  // With what it was to open.
  const told = join(installation, 'vexel-tavrin.txt');
  await expect.poll(() => existsSync(told) && readFileSync(told, 'utf8')).toBe(`${userDataDir}\n`);
});

it.each(['', ', also a browser that no longer answers'])(
  'ends with the main process when that is killed%s',
  async (busy) => {
    const run = await startRunning();
    if (busy) process.kill(run.browser, 'SIGSTOP');
    run.child.kill('SIGKILL');
    await expect.poll(processesLeft).toEqual([]);
  },
);

it.each([
  ['no display', { VEXEL_HEADLESS: undefined, DISPLAY: undefined, WAYLAND_DISPLAY: undefined }, /needs a display/],
  ['no browser', { VEXEL_BROWSER_PATH: '/nowhere/chromium' }, /VEXEL_BROWSER_PATH names no program/],
  ['a browser that does not start', { VEXEL_BROWSER_PATH: '/bin/false' }, /could not open its window/],
])('says in one line that there is %s', async (_what, env, message) => {
  const run = start(env);
  await expect(run.exited).resolves.toBe(1);
  expect(run.errors.trim()).toMatch(message);
  expect(run.errors.trim().split('\n')).toHaveLength(1);
});

// Starts, exits and kills complete processes: nothing may be left behind, and nothing may happen twice.
import { execFileSync, spawn, spawnSync, type ChildProcess } from 'node:child_process';
import { existsSync, mkdirSync, mkdtempSync, readFileSync, rmSync, symlinkSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { fileURLToPath } from 'node:url';
import { afterAll, beforeAll, beforeEach, expect, it, onTestFinished } from 'vitest';
import { bundleProgram } from '@/test/support/bundleProgram';
import { findBrowser } from './findBrowser.mjs';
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
  // Otherwise, a failing test would leave it running.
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

async function startRunning(env: Record<string, string | undefined> = {}): Promise<Run & { browser: number }> {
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
  [
    'a signal that both the terminal and the parent process pass on',
    ({ child }) => [child.kill('SIGINT'), child.kill('SIGTERM')],
  ],
  [
    'a logout, which closes the window before it sends its signal',
    ({ child, browser }) => [process.kill(browser, 'SIGTERM'), setTimeout(() => child.kill('SIGTERM'), 300)],
  ],
  ['the browser exiting by itself', ({ browser }) => process.kill(browser, 'SIGTERM')],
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

it('passes a second start on to the first, and starts again after one that was killed or is exiting', async () => {
  const first = await startRunning();
  const second = start({}, 'vexel://oauth/callback?code=1');
  await expect(second.exited).resolves.toBe(0);
  expect(second.said).toEqual([['refused']]);
  await expect.poll(() => first.said).toContainEqual(['second', 'vexel://oauth/callback?code=1']);

  // The killed instance leaves its socket behind, and a frozen browser that still uses the profile.
  process.kill(first.browser, 'SIGSTOP');
  first.child.kill('SIGKILL');
  await first.exited;
  const third = await startRunning();
  // An instance that is started while another one exits still opens a window.
  third.child.kill('SIGTERM');
  await expect.poll(() => third.said).toContainEqual(['quit']);
  const fourth = await startRunning();
  expect(third.child.exitCode).toBe(0);
  fourth.child.kill('SIGTERM');
  await fourth.exited;
  await expect.poll(processesLeft).toEqual([]);
});

it('starts after a power failure, even if the computer has been renamed and the id of the browser reused', async () => {
  const stranger = spawn('sleep', ['600'], { detached: true });
  onTestFinished(() => void stranger.kill('SIGKILL'));
  mkdirSync(join(userDataDir, 'window'), { recursive: true });
  symlinkSync(`former-name-${stranger.pid}`, join(userDataDir, 'window', 'SingletonLock'));
  const run = await startRunning();
  run.child.kill('SIGTERM');
  await expect(run.exited).resolves.toBe(0);
  expect(stranger.signalCode).toBeNull();
});

it('restarts with another program, which keeps running after this one has exited', async () => {
  const successor = join(dir, "the successor's launcher");
  const record = `${successor}.txt`;
  const command = [process.execPath, program, userDataDir, bridge].map((word) => `"${word}"`).join(' ');
  writeFileSync(successor, `#!/bin/sh\necho $$ > "$0.pid"\nexec ${command} > "$0.txt"\n`, { mode: 0o700 });
  // The successor isn't a child process of this test, so it is ended by the id that it has stored.
  const end = (signal: string) => spawnSync('sh', ['-c', `kill -${signal} $(cat "$0")`, `${successor}.pid`]);
  onTestFinished(() => void end('KILL'));
  const first = await startRunning({ SUCCESSOR: successor });
  first.child.kill('SIGUSR2');
  await expect(first.exited).resolves.toBe(0);
  await expect.poll(() => existsSync(record) && readFileSync(record, 'utf8')).toContain('running');
  end('TERM');
  await expect.poll(processesLeft).toEqual([]);
});

it('starts the new version instead if an update was installed while it was starting', async () => {
  const installation = join(dir, 'installation');
  mkdirSync(installation);
  writeFileSync(join(installation, 'vexel-tavrin'), `#!/bin/sh\necho "$1" > "$0.txt"\n`, { mode: 0o700 });
  // With this variable, the running program isn't the one that the shell's options name, as after an update.
  const run = start({ INSTALLATION: installation });
  await expect(run.exited).resolves.toBe(0);
  expect(run.said).toEqual([['refused']]);
  // The launcher receives the arguments of this start.
  const output = join(installation, 'vexel-tavrin.txt');
  await expect.poll(() => existsSync(output) && readFileSync(output, 'utf8')).toBe(`${userDataDir}\n`);
});

it.each(['', ', even a browser that no longer responds'])(
  'all processes end when the main process is killed%s',
  async (busy) => {
    const run = await startRunning();
    if (busy) process.kill(run.browser, 'SIGSTOP');
    run.child.kill('SIGKILL');
    await expect.poll(processesLeft).toEqual([]);
  },
);

it.each([
  ['no display', { VEXEL_HEADLESS: undefined, DISPLAY: undefined, WAYLAND_DISPLAY: undefined }, /needs a display/],
  ['no browser', { VEXEL_BROWSER_PATH: '/nowhere/chromium' }, /VEXEL_BROWSER_PATH: there is no executable file/],
])('reports in one line that there is %s', async (_what, env, message) => {
  const run = start(env);
  await expect(run.exited).resolves.toBe(1);
  expect(run.errors.trim()).toMatch(message);
  expect(run.errors.trim().split('\n')).toHaveLength(1);
});

/** Creates programs and returns a PATH on which they come first. */
function providePrograms(scripts: Record<string, string>): string {
  const folder = mkdtempSync(join(dir, 'programs-'));
  for (const [name, script] of Object.entries(scripts)) {
    writeFileSync(join(folder, name), `#!/bin/sh\n${script}\n`, { mode: 0o700 });
  }
  return `${folder}:${process.env.PATH}`;
}

it('opens the window with the next browser if one fails', async () => {
  const PATH = providePrograms({ chromium: 'exit 1', 'chromium-browser': `exec "${findBrowser()}" "$@"` });
  const run = await startRunning({ PATH, VEXEL_BROWSER_PATH: undefined });
  run.child.kill('SIGTERM');
  await expect(run.exited).resolves.toBe(0);
});

it('reports immediately that a policy forbids programs to control the browser', async () => {
  const refusal = 'DevTools remote debugging is disallowed by the system admin.';
  const PATH = providePrograms({ browser: `echo '${refusal}' >&2; exec sleep 1000` });
  const run = start({ VEXEL_BROWSER_PATH: join(PATH.split(':')[0]!, 'browser') });
  await expect(run.exited).resolves.toBe(1);
  expect(run.errors).toContain(refusal);
});

it('says why there is no window, also when it is started again, and exits when the user has read it', async () => {
  const [shown, read] = [join(dir, 'shown'), join(dir, 'read')];
  const PATH = providePrograms({
    browser: `head -c 200000 /dev/zero | tr '\\0' o >&2
printf '\\n\\033[31mRed\\033[0m\\0\\n' >&2
cat >&2 <<'END'
[1:1:1228/230519.739627:FATAL:content/browser/zygote_host/zygote_host_impl_linux.cc:130] No usable sandbox!
[1:2:1228/230519.739723:ERROR:dbus/bus.cc:405] Failed to connect to the bus
[1228/230519.754713:ERROR:third_party/crashpad/crashpad/util/file/file_io_posix.cc:145] open: No such file or directory
[3:3:0100/000000.780702:ERROR:content/zygote/zygote_linux.cc:662] write: Broken pipe (32)
END`,
    zenity: `echo "$*" > '${shown}.new'; mv '${shown}.new' '${shown}'; until [ -e '${read}' ]; do sleep 0.1; done`,
  });
  const browser = join(PATH.split(':')[0]!, 'browser');
  const env = { PACKAGED: '1', DISPLAY: ':none', PATH, VEXEL_BROWSER_PATH: browser };
  const message = () => existsSync(shown) && readFileSync(shown, 'utf8');
  const run = start(env);
  await expect.poll(message).toContain('o\nRed\nNo usable sandbox!\n\n');
  expect(message()).toContain(`${browser}: ooo`);
  expect(message()).toContain(`exec "${browser}" --no-sandbox "$@"`);
  rmSync(shown);
  await expect(start(env).exited).resolves.toBe(0);
  await expect.poll(message).toContain('No usable sandbox!');
  writeFileSync(read, '');
  await expect(run.exited).resolves.toBe(1);
  expect(run.said.filter(([what]) => what !== 'second')).toEqual([]);
});

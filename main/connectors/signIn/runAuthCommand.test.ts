import fs from 'node:fs';
import path from 'node:path';
import { expect, it, onTestFinished } from 'vitest';
import { endDependents } from '@/main/core/processGroup';
import { isRunning } from '@/test/support/processes';
import { useTempDir } from '@/test/support/tempDir';
import { runAuthCommand } from './runAuthCommand';

const dir = useTempDir();

const nodeCommand = (script: string) => ({ command: process.execPath, args: ['-e', script] });

/** Writes its process id to a file, then ignores every request to exit. */
const stubborn = (pidFile: string) => ({
  ...nodeCommand(`process.on('SIGTERM', () => {});
    require('fs').writeFileSync(process.env.PID_FILE, String(process.pid));
    setInterval(() => {}, 1000);`),
  env: { PID_FILE: pidFile },
});

it.each([
  ['a success', `console.error('noise'); console.log('done')`, { outcome: 'authenticated', stdoutTail: 'done\n' }],
  ['a user who took too long', `process.exitCode = 2`, { outcome: 'timeout' }],
  ['a failure', `process.exitCode = 1`, { outcome: 'failed' }],
  ['an end by a signal', `process.kill(process.pid, 'SIGKILL')`, { outcome: 'failed' }],
  [
    'a character that arrives in two parts',
    `const [first, ...rest] = Buffer.from('€'); const { stderr } = process;
     stderr.write(Buffer.from([first])); setTimeout(() => stderr.write(Buffer.from(rest)), 50); process.exitCode = 1`,
    { outcome: 'failed', stderrTail: '€' },
  ],
  [
    'the end of a long error output',
    `process.stderr.write('a'.repeat(3000) + 'b'.repeat(2000)); process.exitCode = 1`,
    { outcome: 'failed', stderrTail: 'b'.repeat(2000) },
  ],
])('reports %s', async (_name, script, result) => {
  expect(await runAuthCommand(nodeCommand(script))).toStrictEqual(result);
});

it('reports a program that cannot be started as a failure', async () => {
  expect(await runAuthCommand({ command: path.join(dir(), 'none'), args: [] })).toEqual({ outcome: 'failed' });
  expect(await runAuthCommand({ command: 'a\0b', args: [] })).toEqual({ outcome: 'failed' });
});

it('does not wait for a browser that the command has started', async () => {
  const pidFile = path.join(dir(), 'browser');
  const script = `const { pid } = require('child_process')
    .spawn(process.execPath, ['-e', 'setInterval(() => {}, 1000)'], { stdio: 'inherit', detached: true });
    require('fs').writeFileSync(${JSON.stringify(pidFile)}, String(pid)); process.exit(0)`;
  expect(await runAuthCommand(nodeCommand(script))).toEqual({ outcome: 'authenticated' });
  const browser = Number(fs.readFileSync(pidFile, 'utf8'));
  onTestFinished(() => void process.kill(browser, 'SIGKILL'));
  expect(isRunning(browser)).toBe(true);
});

it('doesn’t start a command that was already cancelled', async () => {
  const file = path.join(dir(), 'ran');
  const command = nodeCommand(`require('fs').writeFileSync(${JSON.stringify(file)}, '')`);
  expect(await runAuthCommand(command, { signal: AbortSignal.abort() })).toEqual({ outcome: 'cancelled' });
  expect(fs.existsSync(file)).toBe(false);
});

it('resolves when a cancelled command has exited, and kills one that ignores the request', async () => {
  const start = async (name: string) => {
    const pidFile = path.join(dir(), name);
    const cancellation = new AbortController();
    const result = runAuthCommand(stubborn(pidFile), { signal: cancellation.signal });
    await expect.poll(() => fs.existsSync(pidFile) && fs.readFileSync(pidFile, 'utf8')).toMatch(/\d/);
    cancellation.abort();
    return { pid: Number(fs.readFileSync(pidFile, 'utf8')), result };
  };
  const later = await start('later');
  expect(await later.result).toEqual({ outcome: 'cancelled' });
  expect(isRunning(later.pid)).toBe(false);

  // The application exits before the grace period is over.
  const atTheEnd = await start('at-the-end');
  endDependents();
  await expect.poll(() => isRunning(atTheEnd.pid)).toBe(false);
});

it('ends a command that takes too long', async () => {
  const timedOut = await runAuthCommand(nodeCommand('setInterval(() => {}, 1000)'), { timeoutMs: 1 });
  expect(timedOut).toEqual({ outcome: 'timeout' });
});

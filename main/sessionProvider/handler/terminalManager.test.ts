import { existsSync } from 'node:fs';
import { tmpdir } from 'node:os';
import path from 'node:path';
import { inspect } from 'node:util';
import { afterEach, beforeEach, expect, it, vi } from 'vitest';
import { gateIn } from '@/test/doubles/harness/gate';
import { isRunning } from '@/test/support/processes';
import { useTempDir } from '@/test/support/tempDir';
import type { TerminalExit } from '../types';
import { TerminalManager, type TerminalExitEvent, type TerminalOutputEvent } from './terminalManager';

const dir = useTempDir();
let manager: TerminalManager;
let chunks: TerminalOutputEvent[];
let exits: TerminalExitEvent[];

beforeEach(() => {
  manager = new TerminalManager();
  chunks = [];
  exits = [];
  manager.setSink((event) => chunks.push(event));
  manager.onExit((event) => exits.push(event));
});

afterEach(() => manager.cleanup());

function ended(terminalId: string): Promise<TerminalExit> {
  const entry = manager.get(terminalId);
  if (!entry) throw new Error(`no terminal ${terminalId}`);
  return entry.exitCode !== null
    ? Promise.resolve({ exitCode: entry.exitCode })
    : new Promise((resolve) => entry.exitResolvers.push(resolve));
}

const run = (
  command: string,
  rest: { args?: string[]; outputByteLimit?: number; env?: { name: string; value: string }[] } = {},
) => manager.create(command, { cwd: tmpdir(), sessionId: 's1', ...rest });

it('runs a command line through the shell, and a command with arguments directly', async () => {
  vi.stubEnv('INHERITED', 'kept');
  const line = run('echo one && echo $INHERITED $MINE; exit 3', { env: [{ name: 'MINE', value: 'set' }] });
  const direct = run('echo', { args: ['$MINE && exit 3'] });
  vi.unstubAllEnvs();
  expect([line, direct]).toEqual(['term_1', 'term_2']);
  expect(await ended(line)).toEqual({ exitCode: 3 });
  expect(await ended(direct)).toEqual({ exitCode: 0 });
  expect(manager.get(line)?.output).toBe('one\nkept set\n');
  expect(manager.get(direct)?.output).toBe('$MINE && exit 3\n');
  expect(exits).toContainEqual({ terminalId: 'term_1', sessionId: 's1', exitCode: 3 });
});

it('lets a command wait for input', async () => {
  expect(await ended(run('timeout 0.2 cat'))).toEqual({ exitCode: 124 });
});

it('tells a command its folder, as a shell does', async () => {
  const id = run('printenv', { args: ['PWD'] });
  await ended(id);
  expect(manager.get(id)?.output).toBe(`${tmpdir()}\n`);
});

it('preserves characters that are split between chunks while both streams write', async () => {
  // "ü" is C3 BC. Its two bytes arrive in different chunks, with the "é" of the other stream between them.
  const gate = gateIn(dir());
  const id = run(String.raw`printf 'a\303'; printf '\303\251' >&2; ${gate.command}; printf '\274\n'`);
  await expect.poll(() => chunks).toHaveLength(2);
  gate.open();
  await ended(id);
  expect(manager.get(id)?.output).toMatch(/^(aé|éa)ü\n$/);
  expect(chunks.map(({ chunk }) => chunk).join('')).toBe(manager.get(id)?.output);
});

it('drops the oldest output for the agent, and all new output for the window, once the limit is exceeded', async () => {
  const [second, third] = [gateIn(dir()), gateIn(dir())];
  const id = run(String.raw`printf 'abc\n'; ${second.command}; printf 'defghij\nkl'; ${third.command}; printf more`, {
    outputByteLimit: 10,
  });
  await expect.poll(() => chunks).toHaveLength(1);
  second.open();
  await expect.poll(() => chunks).toHaveLength(2);
  third.open();
  await ended(id);
  expect(manager.get(id)).toMatchObject({ output: 'hij\nklmore', truncated: true });
  expect(chunks.map(({ chunk }) => chunk)).toEqual(['abc\n', 'defghij\nkl']);
});

it('distinguishes a command that cannot start from one that was killed', async () => {
  const missing = run('/no/such/program', { args: ['x'] });
  const killed = run('sleep 30 & wait');
  const wait = ended(killed);
  expect(await ended(missing)).toEqual({ exitCode: -1, signal: 'SPAWN_ERROR' });
  manager.kill(killed);
  expect(manager.get(killed)).toBeUndefined();
  expect(await wait).toEqual({ exitCode: -1, signal: 'SIGTERM' });
  expect(exits).toHaveLength(2);
});

it('returns output that another program has passed on after the command has exited', async () => {
  vi.useFakeTimers({ toFake: ['setTimeout'] });
  const id = run('(sleep 0.1; echo last) & echo first');
  await ended(id);
  vi.useRealTimers();
  expect(manager.get(id)?.output).toBe('first\nlast\n');
});

it('leaves a server running in the background until the application exits', async () => {
  const gate = gateIn(dir());
  const served = path.join(dir(), 'served');
  const id = run(`(${gate.command}; echo request; touch ${served}; sleep 30) & echo $!`);
  expect(await ended(id)).toEqual({ exitCode: 0 });
  const pid = Number(manager.get(id)?.output);
  manager.release(id);
  gate.open();
  await expect.poll(() => existsSync(served)).toBe(true);
  expect(isRunning(pid)).toBe(true);
  await manager.dispose();
  await expect.poll(() => isRunning(pid)).toBe(false);
});

it('kills a command that ignores SIGTERM before the application exits', async () => {
  const terminalId = run("trap '' TERM; echo begun; sleep 30");
  const wait = ended(terminalId);
  await expect.poll(() => chunks).not.toEqual([]);
  manager.kill(terminalId);
  await manager.dispose();
  expect(await wait).toEqual({ exitCode: -1, signal: 'SIGKILL' });
});

it.each([
  `timeout 600 sh -c 'echo $$; sleep 600; true'; true`,
  `timeout 600 sh -c 'trap "" TERM; echo $$; sleep 600; true'; true`,
  // Only the program in the background is left of what `timeout` has started.
  `timeout 600 sh -c 'sleep 600 & echo $!'; sleep 600`,
])('also ends a program that `timeout` has moved to another group: %s', async (command) => {
  const terminalId = run(command);
  await expect.poll(() => chunks).toHaveLength(1);
  const pid = Number(chunks[0]?.chunk);
  expect(isRunning(pid)).toBe(true);
  manager.kill(terminalId);
  await expect.poll(() => isRunning(pid)).toBe(false);
});

it('logs only the reason when a command cannot start', async () => {
  const logged = vi.spyOn(console, 'error').mockImplementation(() => {});
  await ended(manager.create('curl -H "Authorization: s3cret"', { cwd: '/no/such/folder' }));
  const text = inspect(logged.mock.calls, { depth: null });
  logged.mockRestore();
  expect(text).toContain('ENOENT');
  expect(text).not.toContain('curl');
});

it('answers all waiting callers and reports every exit once during cleanup', async () => {
  const waits = [run('sleep 30'), run('sleep 30')].map(ended);
  manager.cleanup();
  expect(await Promise.all(waits)).toEqual(Array(2).fill({ exitCode: -1, signal: 'SIGTERM' }));
  expect(manager.size).toBe(0);
  await new Promise((resolve) => setTimeout(resolve, 200));
  expect(exits).toHaveLength(2);
});

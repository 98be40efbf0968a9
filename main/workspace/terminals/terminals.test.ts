import fs from 'node:fs';
import path from 'node:path';
import { afterEach, beforeEach, expect, it, vi } from 'vitest';
import type { MainEvent } from '@/bridge/events';
import { cliPtyKey, terminalPtyKey } from '@/shared/utils/ptyKeys';
import { useTempDir } from '@/test/support/tempDir';
import { LocalPtyBackend } from './localPtyBackend';
import { PtyManager } from './ptyManager';
import { TerminalOutput } from './terminalOutput';
import { TerminalSessionManager } from './terminalSessionManager';

const dir = useTempDir();
const shellKey = terminalPtyKey('s1', 'tab');
const size = { cols: 80, rows: 24 };

let events: MainEvent[];
let ptys: PtyManager;
let output: TerminalOutput;
let terminals: TerminalSessionManager;

beforeEach(() => {
  vi.stubEnv('SHELL', '/bin/sh');
  vi.stubEnv('HOME', dir());
  events = [];
  const emit = (event: MainEvent) => void events.push(event);
  ptys = new PtyManager();
  output = new TerminalOutput(emit, ptys);
  terminals = new TerminalSessionManager(new LocalPtyBackend(ptys) as never, {
    nativePty: ptys,
    onData: (event) => output.send({ type: 'terminalData', ...event }),
    onExit: (event) => emit({ type: 'ptyExit', ...event }),
  });
});
afterEach(async () => {
  await ptys.dispose();
  terminals.dispose();
  vi.unstubAllEnvs();
});

const open = (command?: string, ptyKey = shellKey) =>
  terminals.open(ptyKey, {
    kind: 'local',
    cwd: dir(),
    ...size,
    ...(command && { command: { file: 'sh', args: ['-c', command] } }),
  });
const printed = () => events.map((event) => (event.type === 'terminalData' ? event.data : '')).join('');
const exits = () => events.filter(({ type }) => type === 'ptyExit');

it('gives a shell what was typed while it opened, and shows it again to a view that opens it anew', async () => {
  const opened = open();
  terminals.resize(shellKey, 33, 11);
  terminals.write(shellKey, 'stty size; pwd; tty > tty\r');
  await Promise.all([opened, open()]);
  await expect.poll(printed).toContain(`11 33\r\n${dir()}`);
  await open();
  const replay = events.at(-1);
  expect(replay).toEqual({ type: 'terminalData', ptyKey: shellKey, data: ptys.getBuffer(shellKey), replay: true });
  terminals.write(shellKey, 'exit 3\r');
  await expect.poll(exits).toEqual([{ type: 'ptyExit', ptyKey: shellKey, exitCode: 3 }]);
  expect(ptys.list()).toEqual([shellKey]);
  terminals.close(shellKey);
  expect(ptys.list()).toEqual([]);
});

it('loses no line of a program that prints and ends', async () => {
  const last = () => printed().trimEnd().split('\r\n').at(-1);
  for (let run = 0; run < 10; run += 1) {
    await open(`exec seq 1 20000`);
    await expect.poll(() => exits().length).toBe(run + 1);
    expect(last()).toBe('20000');
    expect(events.at(-1)?.type).toBe('ptyExit');
  }
});

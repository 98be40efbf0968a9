// Tests with real shells and programs, started in the same way as a session's terminals.
import { execFileSync } from 'node:child_process';
import { afterEach, beforeEach, describe, expect, it, onTestFinished, vi } from 'vitest';
import type { MainEvent } from '@/bridge/events';
import { cliPtyKey, terminalPtyKey } from '@/shared/utils/ptyKeys';
import { isRunning } from '@/test/support/processes';
import { useTempDir } from '@/test/support/tempDir';
import { LocalPtyBackend } from './localPtyBackend';
import { PtyManager } from './ptyManager';
import { RemotePtyBackend, type RemotePtyOptions } from './remotePtyBackend';
import { TargetedPtyBackend } from './targetedPtyBackend';
import { TerminalOutput } from './terminalOutput';
import { type AttemptClosed, TerminalSessionManager, type TerminalSessionOptions } from './terminalSessionManager';

const dir = useTempDir();
const size = { cols: 80, rows: 24 };
const shellKey = terminalPtyKey('mine', 'tab');

/**
 * Holds everything that the session manager reports, including output that flow control keeps from
 * the page. What the page would receive goes to toPage.
 */
let events: MainEvent[];
let closed: AttemptClosed[];
let ptys: PtyManager;
let output: TerminalOutput;
const toPage = vi.fn();
let terminals: TerminalSessionManager;
let options: TerminalSessionOptions;
/** The test double for the service of remote workspaces: its last request, and what its shell received. */
let remote: { options: RemotePtyOptions; answer: (error?: Error) => void } | undefined;
let remoteShell: string[];

beforeEach(() => {
  vi.stubEnv('SHELL', '/bin/sh');
  [events, closed, remoteShell, remote] = [[], [], [], undefined];
  const emit = (event: MainEvent) => void events.push(event);
  ptys = new PtyManager();
  toPage.mockClear();
  const connection = {
    write: (text: string) => void remoteShell.push(text),
    resize: (cols: number, rows: number) => void remoteShell.push(`${cols}x${rows}`),
    pause: () => void remoteShell.push('paused'),
    resume: () => void remoteShell.push('resumed'),
    close: () => void remoteShell.push('closed'),
  };
  // The request stays pending until a test calls answer, so that a test can type, resize or close
  // while the terminal is still opening.
  const openPty = (_workspaceId: string, _size: object, options: RemotePtyOptions) =>
    new Promise<typeof connection>((resolve, reject) => {
      remote = { options, answer: (error) => (error ? reject(error) : resolve(connection)) };
    });
  const backend = new TargetedPtyBackend(new LocalPtyBackend(ptys), new RemotePtyBackend({ openPty }), async () => ({
    kind: 'remote',
    workspaceId: 'w',
    cwd: '/there',
  }));
  options = {
    nativePty: ptys,
    onData: (event) => {
      emit({ type: 'terminalData', ...event });
      // The manager needs the output for its data, and the output needs the manager to pause
      // programs. This works because output is read only when data arrives, after both have been
      // created.
      output.send({ type: 'terminalData', ...event });
    },
    onExit: (event) => emit({ type: 'ptyExit', ...event }),
  };
  terminals = new TerminalSessionManager(backend, options);
  output = new TerminalOutput(toPage, terminals);
  terminals.onAttemptClosed((attempt) => closed.push(attempt));
});
afterEach(async () => {
  // Awaited, because terminals.dispose() doesn't wait for the programs to end.
  await ptys.dispose();
  terminals.dispose();
  vi.unstubAllEnvs();
});

/**
 * Without a script no command is passed, so the terminal runs a shell.
 */
const open = (script?: string, ptyKey = shellKey) =>
  terminals.open(ptyKey, {
    kind: 'local',
    cwd: dir(),
    ...size,
    ...(script && { command: { file: 'sh', args: ['-c', script] } }),
  });
const printed = () => events.map((event) => (event.type === 'terminalData' ? event.data : '')).join('');
const exits = () => events.filter(({ type }) => type === 'ptyExit');

it('sends a shell what was typed while it opened, and sends its output again to a view that reopens it', async () => {
  const opened = open();
  // There is no connection yet, so the size and the text are stored. The size is applied first,
  // which is why stty prints 11 rows and 33 columns instead of 24 and 80.
  terminals.resize(shellKey, 33, 11);
  terminals.write(shellKey, 'stty size; pwd\r');
  // The second call finds the attempt that is still opening and waits for the same promise, so no
  // second shell starts.
  await Promise.all([opened, open()]);
  await expect.poll(printed).toContain(`11 33\r\n${dir()}`);

  // Now that the shell is connected, opening it again sends a replay.
  await open();
  expect(events.at(-1)).toEqual({
    type: 'terminalData',
    ptyKey: shellKey,
    data: ptys.getBuffer(shellKey),
    replay: true,
  });

  terminals.write(shellKey, 'exit 3\r');
  await expect.poll(exits).toEqual([{ type: 'ptyExit', ptyKey: shellKey, exitCode: 3 }]);
  expect(closed).toMatchObject([{ ptyKey: shellKey, exitCode: 3 }]);
  expect(ptys.getBuffer(shellKey)).toContain('exit 3');
  // The attempt is gone, but the stored output outlives it. Closing the key then goes directly to
  // the PtyManager, which discards that output.
  await terminals.close(shellKey);
  expect(ptys.list()).toEqual([]);
});

it('loses no line of a program that prints and exits', async () => {
  // A lost line would depend on timing, so one run proves little. The same key can be used again,
  // because an ended attempt is removed.
  for (let run = 1; run <= 5; run += 1) {
    await open('exec seq 1 20000');
    await expect.poll(() => exits().length).toBe(run);
    expect(printed().endsWith('\r\n20000\r\n')).toBe(true);
    // The exit has to come after the last data, or a view would miss the end of the output.
    expect(events.at(-1)?.type).toBe('ptyExit');
  }
});

it('sends a program everything that was pasted before it began to read', async () => {
  // The "é" takes two bytes in UTF-8, so 11 characters are 12 bytes, and the whole text has
  // 220,000 characters but 240,000 bytes. The command below must count bytes, or head would stop
  // too early.
  const pasted = 'é0123456789'.repeat(20_000);
  // Raw mode passes the bytes on without waiting for the end of a line. The pause lets the text
  // pile up before anything reads it.
  await open(`stty raw -echo; echo ready; sleep 0.3; head -c ${Buffer.byteLength(pasted)} | cksum`);
  await expect.poll(printed).toContain('ready');
  terminals.write(shellKey, pasted);
  await expect.poll(exits).toHaveLength(1);
  expect(printed()).toContain(execFileSync('cksum', { input: pasted, encoding: 'utf8' }).trim());
});

it('keeps working with a program that runs as another user', async () => {
  const kill = process.kill.bind(process);
  vi.spyOn(process, 'kill').mockImplementation((pid, signal) => {
    // Signal 0 only asks whether a process exists. EPERM means that it does, but belongs to
    // another user, so it must not be taken for an ended one.
    if (signal === 0) throw Object.assign(new Error('not permitted'), { code: 'EPERM' });
    return kill(pid, signal);
  });
  onTestFinished(() => void vi.restoreAllMocks());
  await open('echo ready; read -r line; echo "got $line"');
  await expect.poll(printed).toContain('ready');
  terminals.write(shellKey, 'this\r');
  await expect.poll(printed).toContain('got this');
});

it.each([
  ['a folder that does not exist', { cwd: '/nowhere/at/all' }, /folder "\/nowhere\/at\/all" is missing/],
  ['a missing program', { command: { file: 'no-such-program', args: [] } }, /"no-such-program" was not found/],
])('explains why it cannot open with %s, and opens once that is fixed', async (_name, broken, message) => {
  await expect(terminals.open(shellKey, { kind: 'local', cwd: dir(), ...size, ...broken })).rejects.toThrow(message);
  // The failed attempt must have been removed, or this call with the same key would get the old
  // rejection.
  await open('echo back');
  await expect.poll(printed).toContain('back');
});

it('does not let programs that are started later inherit a terminal', async () => {
  // ls lists its own descriptors, which are those it inherited from this process. "ptmx" is the
  // controlling side of a terminal.
  const inherited = () => execFileSync('ls', ['-l', '/proc/self/fd'], { encoding: 'utf8' }).match(/ptmx/g)?.length ?? 0;
  // The test process may itself have been started with such a descriptor, so the count is compared
  // with this one, not with zero.
  const before = inherited();
  await open('exec sleep 60');
  expect(inherited()).toBe(before);
});

describe('a program that prints faster than its view draws', () => {
  const length = () => printed().length;
  /** Returns the length at which the output stops. */
  const lengthOncePaused = async () => {
    let before = -1;
    // Two equal lengths, 150 ms apart, mean that the program is paused.
    while (before < length()) {
      before = length();
      await new Promise((resolve) => setTimeout(resolve, 150));
    }
    return before;
  };

  it('waits for the view, and sends nothing to the page without one', async () => {
    await open('yes');
    await expect.poll(length).toBeGreaterThan(1_000_000);
    expect(toPage).not.toHaveBeenCalled();
    // Registers a view. From here on, output is counted, and the program is paused at 131,072
    // characters that aren't drawn yet.
    output.drawn(shellKey, 0);
    const first = await lengthOncePaused();
    expect(toPage).toHaveBeenCalled();
    output.drawn(shellKey, 200_000);
    await expect.poll(length).toBeGreaterThan(first);
    const second = await lengthOncePaused();
    // Without views nothing is counted, so the program must resume and run without a limit.
    output.pageGone();
    await expect.poll(length).toBeGreaterThan(second + 1_000_000);
  });

  it('can end during the pause without losing its last output', async () => {
    output.drawn(shellKey, 0);
    // Prints 134,072 characters, 3,000 more than the limit, and then the last words. The view
    // never reports progress, so the exit must arrive without a resume.
    await open(`head -c ${128 * 1024 + 3000} /dev/zero | tr '\\0' x; printf 'the end'`);
    await expect.poll(exits).toHaveLength(1);
    expect(printed().endsWith('the end')).toBe(true);
  });
});

it('ends all terminals of a session, even those that ignore SIGHUP, and no others', async () => {
  const keys = [shellKey, cliPtyKey('mine'), terminalPtyKey('other', 'tab')];
  // With "-m", a program has its own process group, as in an interactive shell.
  const stubborn = `sh -c 'trap "" HUP; echo $$; exec sleep 60'`;
  await open(`set -m; ${stubborn}; :`, shellKey);
  await open(`exec ${stubborn}`, keys[1]);
  await open(`set -m; ${stubborn}; :`, keys[2]);
  const pids = await Promise.all(
    keys.map((key) =>
      expect
        .poll(() => ptys.getBuffer(key))
        .toMatch(/\d+\r\n/)
        .then(() => Number(/(\d+)\r\n/.exec(ptys.getBuffer(key))![1])),
    ),
  );
  // This terminal has no attempt any more, but the PtyManager still lists it. Closing the session
  // has to find it there.
  await open('exit', terminalPtyKey('mine', 'ended'));
  await expect.poll(exits).toHaveLength(1);

  const ended = terminals.closeForSession('mine');
  // Checked before waiting: the keys must be free at once, even though the programs may take
  // longer to end.
  expect(ptys.list()).toEqual([keys[2]]);
  expect(closed.map(({ ptyKey }) => ptyKey)).toEqual([terminalPtyKey('mine', 'ended'), shellKey, cliPtyKey('mine')]);
  await ended;
  await expect.poll(() => pids.map(isRunning)).toEqual([false, false, true]);
  // The agent's own output takes another path.
  expect(events.filter((event) => event.type === 'terminalData' && event.ptyKey === cliPtyKey('mine'))).toEqual([]);
  // Only the terminal that ended by itself reports an exit. Those that were closed notify the
  // close listeners instead.
  expect(exits()).toHaveLength(1);

  await ptys.dispose();
  await expect.poll(() => pids.some(isRunning)).toBe(false);
});

it.each(['ends with its terminal', 'does not answer'])(
  'ends background jobs of a shell that %s when the application exits',
  async (behaviour) => {
    const command = { file: 'bash', args: ['--norc', '-i'] };
    await terminals.open(shellKey, { kind: 'local', cwd: dir(), ...size, command });
    // The job itself reports that it runs, because bash loses a SIGHUP while it is still starting a job.
    terminals.write(shellKey, `sh -c 'echo "pids:$PPID $$"; exec sleep 600' &\r`);
    await expect.poll(printed).toMatch(/pids:\d+ \d+/);
    const [shell, job] = /pids:(\d+) (\d+)/.exec(printed())!.slice(1).map(Number);
    expect(isRunning(job!)).toBe(true);
    // A stopped shell can't pass the hangup on to its jobs, so they have to be ended without its
    // help.
    if (behaviour === 'does not answer') process.kill(shell!, 'SIGSTOP');
    await ptys.dispose();
    await expect.poll(() => isRunning(job!)).toBe(false);
  },
);

describe('a terminal in a remote workspace', () => {
  const openRemote = () => terminals.open(shellKey, { kind: 'session', sessionId: 'mine', ...size });
  // The target is resolved asynchronously, so the request reaches the workspace only some time
  // after the call.
  const asked = () => expect.poll(() => remote).toBeDefined();

  it('is paused until its view has drawn the output that is on its way', async () => {
    const opened = openRemote();
    await asked();
    remote?.answer();
    await opened;
    output.drawn(shellKey, 0);
    // One piece of 200,000 characters exceeds the limit of 131,072, so the pause follows within
    // this call.
    remote?.options.onData('x'.repeat(200_000));
    expect(remoteShell.at(-1)).toBe('paused');
    output.drawn(shellKey, 200_000);
    expect(remoteShell.at(-1)).toBe('resumed');
  });

  it('shows the output of its shell, passes on what is typed, and ends with the shell', async () => {
    const opened = openRemote();
    terminals.write(shellKey, 'ls\r');
    terminals.resize(shellKey, 100, 30);
    await asked();
    remote?.answer();
    // The manager hasn't adopted the connection yet, but output already counts as soon as the
    // attempt exists.
    remote?.options.onData('early ');
    await opened;
    remote?.options.onData('late');
    expect(printed()).toBe('early late');
    expect(remoteShell).toEqual(['100x30', 'ls\r']);
    await openRemote();
    // The changes of the size are part of the replay.
    const data = expect.stringMatching(/^\x1b\S+80;24\x07early \x1b\S+100;30\x07late$/) as string;
    expect(events.at(-1)).toEqual({ type: 'terminalData', ptyKey: shellKey, data, replay: true });
    remote?.options.onClose();
    expect(exits()).toEqual([{ type: 'ptyExit', ptyKey: shellKey }]);
  });

  it.each([
    ['fails', () => remote?.answer(new Error('unreachable')), 'unreachable'],
    ['takes too long', () => {}, 'The terminal open exceeded its 50ms setup deadline.'],
  ])('rejects for all callers if it %s', async (name, act, message) => {
    // The manager reads this option whenever it starts a terminal, so a change after its
    // construction still has an effect.
    if (name === 'takes too long') options.setupTimeoutMs = 50;
    const waiting = Promise.allSettled([openRemote(), openRemote()]);
    await asked();
    act();
    const reasons = (await waiting).map((result) => result.status === 'rejected' && (result.reason as Error).message);
    expect(reasons).toEqual([message, message]);
    // The abort tells the backend to give up a request that nobody waits for any more.
    expect(remote?.options.signal.aborted).toBe(true);
  });

  it('is closed in the workspace too if it was closed while it opened', async () => {
    const opened = openRemote();
    await asked();
    void terminals.close(shellKey);
    // Closing a terminal gives no reason for a failure, so the pending call resolves instead of
    // rejecting.
    await opened;
    // The workspace answers too late. The shell it has started must be closed, or it would go on
    // running without a terminal.
    remote?.answer();
    await expect.poll(() => remoteShell).toEqual(['closed']);
    expect(closed).toHaveLength(1);
  });
});

it('opens nothing after the application has begun to exit', async () => {
  terminals.dispose();
  await expect(open()).rejects.toThrow('The terminal session manager is disposed.');
});

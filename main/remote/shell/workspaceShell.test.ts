import { setTimeout } from 'node:timers/promises';
import { afterEach, describe, expect, it, onTestFinished } from 'vitest';
import { RemoteSessionError, RemoteSessionUnreachableError } from '@/main/core/remoteSessionErrors';
import type { RemotePtyOptions } from '@/main/workspace/terminals/remotePtyBackend';
import { resolveWorkspaceHomeOrThrow } from './remoteCommand';
import { useWorkspace, WORKSPACE_ID } from './testing/useWorkspace';

const { shellWith, double, home } = useWorkspace();
const shell = shellWith();
const sh = (script: string, options?: Parameters<typeof shell.exec>[2]) =>
  shell.exec(WORKSPACE_ID, ['sh', '-c', script], options);

afterEach(() => double().setScript({}));

describe('a command', () => {
  it('receives its arguments unchanged, and no input', async () => {
    const words = ["it's", '', '$HOME `id`', 'a\nb "c" \\', '-n', 'ä€😀'];
    const { stdout } = await shell.exec(WORKSPACE_ID, ['printf', String.raw`%s\0`, ...words]);
    expect(stdout.split('\0')).toEqual([...words, '']);
    expect(await sh('cat; echo ended')).toEqual({ exitCode: 0, stdout: 'ended\n', stderr: '' });
    expect(await resolveWorkspaceHomeOrThrow(shell, WORKSPACE_ID)).toBe(home());
  });

  it('returns its output, however it ended', async () => {
    expect(await sh('echo out; echo err >&2; exit 3')).toEqual({ exitCode: 3, stdout: 'out\n', stderr: 'err\n' });
    expect(await shell.exec(WORKSPACE_ID, ['exec', 'sh', '-c', 'kill -9 $$'])).toEqual({ stdout: '', stderr: '' });
  });

  it('may write up to the limit on each stream, but not a byte more', async () => {
    const full = await sh('head -c 1048576 /dev/zero; head -c 1048576 /dev/zero >&2');
    expect([full.stdout.length, full.stderr.length]).toEqual([1048576, 1048576]);
    expect(await sh('true', { maxOutputBytes: 0 })).toEqual({ exitCode: 0, stdout: '', stderr: '' });
    await expect(sh('printf 12345 >&2; sleep 60', { maxOutputBytes: 4 })).rejects.toThrow(
      "The stderr from the command on remote workspace 'harbour' exceeded its 4-byte output limit; the remote outcome is unknown; check the remote outcome before retrying.",
    );
    await expect(sh('true', { maxOutputBytes: 1.5 })).rejects.toThrow('non-negative safe integer; received 1.5.');
  });

  it('fails if the connection is lost, or if the time runs out in any phase', async () => {
    const running = sh('touch started; sleep 60');
    await expect.poll(async () => (await sh('ls')).stdout).toContain('started');
    double().setScript({ now: 'cut' });
    await expect(running).rejects.toThrow('ended before completion; the remote outcome is unknown');

    const budget = "The command on remote workspace 'harbour' exceeded its 0s budget; the remote outcome is unknown";
    await expect(sh('sleep 60', { timeoutMs: 400 })).rejects.toThrow(budget);
    const exchangeWorkspaceToken = () => setTimeout(60_000, { token: '' }, { ref: false });
    await expect(shellWith({ exchangeWorkspaceToken }).exec(WORKSPACE_ID, ['true'], { timeoutMs: 20 })).rejects.toThrow(
      budget,
    );
    double().setScript({ ssh: 'silent' });
    await expect(sh('true', { timeoutMs: 400 })).rejects.toThrow(budget);
  });

  it.each([
    [403, RemoteSessionError, "The /ssh door for remote workspace 'harbour' refused access: The workspace /ssh"],
    [429, RemoteSessionUnreachableError, 'the /ssh door could not be opened (The workspace /ssh connection failed:'],
    [503, RemoteSessionUnreachableError, 'Unexpected server response: 503). Retry — if it keeps failing, check'],
    ['down', RemoteSessionUnreachableError, "Could not run a command on remote workspace 'harbour': the /ssh door"],
    ['silent', RemoteSessionUnreachableError, 'The workspace /ssh door did not open within 5s.'],
  ] as const)('reports an SSH door that responds with %s', async (ssh, kind, message) => {
    double().setScript({ ssh });
    const failure = await sh('true').catch((error: unknown) => error);
    expect(failure).toBeInstanceOf(kind);
    expect((failure as Error).message).toContain(message);
  });

  it('reports which step of connecting failed', async () => {
    const run = (parts: Parameters<typeof shellWith>[0]) => shellWith(parts).exec(WORKSPACE_ID, ['true']);
    await expect(run({ account: { getCurrentOrganization: async () => undefined } })).rejects.toThrow(
      "The address for remote workspace 'harbour' could not be resolved: No Norvex organization could be resolved",
    );
    const exchangeWorkspaceToken = () => Promise.reject(new Error('not today'));
    await expect(run({ exchangeWorkspaceToken })).rejects.toThrow(
      "A token for remote workspace 'harbour' could not be exchanged: not today",
    );
    const getRemoteWorkspace = async () => ({ id: '', name: '', uri: 'http://example.invalid' });
    await expect(run({ getRemoteWorkspace })).rejects.toThrow(
      "The worker URI for remote workspace 'harbour' cannot open the /ssh door: plaintext",
    );
  });
});

describe('a terminal', () => {
  async function open(cwd: string, signal = new AbortController().signal) {
    const seen = { text: '', closed: 0 };
    const options: RemotePtyOptions = {
      cwd,
      signal,
      onData: (text) => void (seen.text += text),
      onClose: () => void (seen.closed += 1),
    };
    const pty = await shell.openPty(WORKSPACE_ID, { cols: 80, rows: 24 }, options);
    return { pty, seen };
  }

  it('starts in its folder, accepts input and resizing, and reports its end once', async () => {
    await sh(`mkdir -p "it's here"`);
    const cwd = `${home()}/it's here`;
    const { pty, seen } = await open(cwd);
    pty.write('pwd; stty size\n');
    await expect.poll(() => seen.text).toContain(`${cwd}\r\n24 80\r\n`);
    expect(seen.text).not.toMatch(/\0|VEXEL_PTY/);
    pty.resize(120, 40);
    pty.write("stty size; printf '\\342\\202'; sleep 0.1; printf '\\254\\n'; exit\n");
    await expect.poll(() => seen.closed).toBe(1);
    expect(seen.text).toContain('40 120\r\n€');
    pty.write('nobody hears it');
    await pty.close();
    expect(seen.closed).toBe(1);
  });

  it('fails if it cannot start in the requested folder, even if the whole answer arrives at once', async () => {
    const block = setInterval(() => {
      for (const end = Date.now() + 80; Date.now() < end;);
    });
    onTestFinished(() => clearInterval(block));
    await expect(open('/no/such/folder')).rejects.toThrow(
      "The terminal on remote workspace 'harbour' could not start in the requested cwd '/no/such/folder'.",
    );
    double().setScript({ ssh: 503 });
    await expect(open('/')).rejects.toThrow(RemoteSessionUnreachableError);
  });

  it.each(['its user closes it', 'its signal is aborted', 'the connection is lost'])('ends when %s', async (how) => {
    const controller = new AbortController();
    const { pty, seen } = await open('/', controller.signal);
    pty.write('touch ~/alive; while [ -e ~/alive ]; do sleep 0.01; done; echo left\n');
    await expect.poll(async () => (await sh('ls')).stdout).toContain('alive');
    if (how === 'its user closes it') await pty.close();
    else if (how === 'its signal is aborted') controller.abort();
    else double().setScript({ now: 'cut' });
    await expect.poll(() => seen.closed).toBe(1);
    await sh('rm alive');
    expect(seen.text).not.toContain('\nleft');
  });

  it('can be cancelled while it opens', async () => {
    double().setScript({ ssh: 'silent' });
    const controller = new AbortController();
    const opening = open('/', controller.signal);
    controller.abort(new Error('changed my mind'));
    await expect(opening).rejects.toThrow(
      "Could not open a terminal on remote workspace 'harbour': the connection was aborted (changed my mind). Retry",
    );
  });

  it('makes a fast program wait while it is paused, without losing output', async () => {
    const { pty, seen } = await open('/');
    pty.pause();
    pty.write('touch ~/begun; seq 400000; touch ~/printed\n');
    await expect.poll(async () => (await sh('ls')).stdout).toContain('begun');
    expect((await sh('ls')).stdout).not.toContain('printed');
    expect(seen.text.length).toBeLessThan(1000);
    pty.resume();
    await expect.poll(() => seen.text.includes('\r\n399999\r\n400000\r\n')).toBe(true);
    await pty.close();
  });

  it('shows the end of an interrupted program without its buffered output', async () => {
    const { pty, seen } = await open('/');
    pty.pause();
    // Only one program runs when the interrupt arrives. The shell ignores an interrupt between two programs.
    pty.write("seq 100000; sh -c 'touch ~/printed; exec sleep 100'\n");
    await expect.poll(async () => (await sh('ls')).stdout).toContain('printed');
    pty.write('\x03');
    pty.write('echo $((6 * 7))\n');
    pty.resume();
    // The shell may receive the input before it has shown its prompt.
    await expect.poll(() => seen.text).toMatch(/\b42\r\n/);
    expect(seen.text).not.toContain('\r\n1\r\n2\r\n');
    await pty.close();
  });
});

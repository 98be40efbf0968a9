// A terminal in a remote workspace. It is ready when the user's shell is about to start in the requested folder. A
// marker in the output shows whether the remote side could change to that folder.
import { StringDecoder } from 'node:string_decoder';
import type { ClientChannel } from 'ssh2';
import { RemoteSessionError } from '@/main/core/remoteSessionErrors';
import type { RemotePty, RemotePtyOptions } from '@/main/workspace/terminals/remotePtyBackend';
import type { TerminalSize } from '@/main/workspace/terminals/terminalSessionManager';
import { quoteRemoteArg } from './remoteCommand';
import { openShellConnection, type ShellAccess, type ShellUse, unreachable, untilAborted } from './shellConnection';

const PTY_READY_MARKER_NAME = 'VEXEL_PTY_READY';
const PTY_UNSTARTABLE_MARKER_NAME = 'VEXEL_PTY_UNSTARTABLE';

const MARKERS = [
  { kind: 'ready', bytes: Buffer.from(`\0${PTY_READY_MARKER_NAME}`) },
  { kind: 'unstartable', bytes: Buffer.from(`\0${PTY_UNSTARTABLE_MARKER_NAME}`) },
] as const;

const startCommand = (cwd: string): string =>
  [
    String.raw`cd -- ${quoteRemoteArg(cwd)} 2>/dev/null || { printf '\000${PTY_UNSTARTABLE_MARKER_NAME}'; exit 1; }`,
    String.raw`printf '\000${PTY_READY_MARKER_NAME}'`,
    'exec "${SHELL:-/bin/sh}" -l',
  ].join('; ');

/** Ctrl+C. */
const INTERRUPT = '\x03';

interface PtyMarker {
  kind: 'ready' | 'unstartable';
  index: number;
  length: number;
}

function firstPtyMarker(output: Buffer): PtyMarker | undefined {
  const found = MARKERS.map(({ kind, bytes }) => ({ kind, index: output.indexOf(bytes), length: bytes.length }));
  return found.filter(({ index }) => index >= 0).sort((a, b) => a.index - b.index)[0];
}

export async function openWorkspacePty(
  access: ShellAccess,
  workspaceId: string,
  { cols, rows }: TerminalSize,
  { cwd, signal, onData, onClose }: RemotePtyOptions,
): Promise<RemotePty> {
  const use: ShellUse = { workspaceId, operation: 'terminal' };
  /** Everything that ends the terminal aborts this signal, which triggers the cleanup. */
  const life = new AbortController();
  const onAbort = () => life.abort(unreachable(use, 'the connection was aborted', signal.reason));
  signal.addEventListener('abort', onAbort, { once: true });
  life.signal.addEventListener('abort', () => signal.removeEventListener('abort', onAbort), { once: true });
  try {
    if (signal.aborted) onAbort();
    life.signal.throwIfAborted();
    const pty = { term: 'xterm-256color', cols, rows, width: 0, height: 0 };
    const program = { commandLine: startCommand(cwd), options: { pty } };
    const channel = await openShellConnection(access, use, program, life);
    channel.on('close', () => {
      const cause = new Error('the terminal channel closed before the handshake');
      life.abort(unreachable(use, 'the connection failed', cause));
    });
    const onUnstartable = () => {
      const terminal = `The terminal on remote workspace '${workspaceId}'`;
      life.abort(new RemoteSessionError(`${terminal} could not start in the requested cwd '${cwd}'.`));
    };
    await untilAborted(life.signal, untilReady(channel, onUnstartable));
    const discardBuffer = passOutput(channel, life.signal, onData, onClose);
    return {
      write(text) {
        channel.write(text);
        if (text.includes(INTERRUPT) && channel.isPaused()) discardBuffer();
      },
      resize: (newCols, newRows) => channel.setWindow(newRows, newCols, 0, 0),
      pause: () => void channel.pause(),
      resume: () => void channel.resume(),
      close: () => life.abort(),
    };
  } catch (error) {
    life.abort();
    throw error;
  }
}

/**
 * Waits for the marker, and leaves the channel paused with all other output still in it. `onUnstartable` is called
 * immediately, because the channel may close before the callbacks of a promise run.
 */
function untilReady(channel: ClientChannel, onUnstartable: () => void): Promise<void> {
  return new Promise((resolve) => {
    let held: Buffer = Buffer.alloc(0);
    const hold = (chunk: Buffer): void => {
      held = Buffer.concat([held, chunk]);
      const marker = firstPtyMarker(held);
      if (!marker) return;
      if (marker.kind === 'unstartable') return onUnstartable();
      channel.off('data', hold).pause();
      channel.unshift(Buffer.concat([held.subarray(0, marker.index), held.subarray(marker.index + marker.length)]));
      resolve();
    };
    channel.on('data', hold);
  });
}

/**
 * Passes the output on, and returns a function that discards the output buffered here. That can be megabytes, and after
 * an interrupt the user would have to wait for all of it before seeing that the program has ended. Local terminals
 * discard their buffer, too.
 */
function passOutput(
  channel: ClientChannel,
  life: AbortSignal,
  onData: (text: string) => void,
  onClose: () => void,
): () => void {
  // A character may be split between two chunks.
  const decoder = new StringDecoder();
  const deliver = (text: string) => {
    if (text) onData(text);
  };
  const onBytes = (bytes: Buffer) => deliver(decoder.write(bytes));
  const onEnd = () => {
    channel.off('data', onBytes);
    deliver(decoder.end());
    onClose();
  };
  life.addEventListener('abort', onEnd, { once: true });
  channel.on('data', onBytes).resume();
  return () => {
    channel.off('data', onBytes);
    channel.read();
    channel.on('data', onBytes);
  };
}

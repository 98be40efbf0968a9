// The connection to a session in a remote workspace. It transfers lines of text over a WebSocket, and detects when the
// connection is lost.
import { Readable, Writable } from 'node:stream';
import {
  RemoteSessionError,
  RemoteSessionHarnessExitedError,
  RemoteSessionTakenOverError,
  type RemoteSessionTypedError,
} from '@/main/core/remoteSessionErrors';
import { LineSplitter } from '@/main/sessionProvider/client/acpStreams';
import { startPingCheck } from './pingCheck';
import { DEFAULT_TIMEOUT_MS, workerWebSocketBase } from './workerApi';
import { loadWebSocketFactory, type WebSocketFactory, type WorkerSocket } from './workerSocket';

/** The worker's limit, in bytes and including the line feed. */
const MAX_LINE_BYTES = 1024 * 1024;
const KEEPALIVE_PONG_TIMEOUT_REASON = 'keepalive: pong timeout';
export const STALL_WIRE_REASON = 'stall: response silence';

const NORMAL_CLOSE = 1000;
const LOST = 1006;
const TAKEN_OVER = 4002;
const HARNESS_EXITED = 4003;

export interface CloseRecord {
  code: number;
  reason: string;
  /** Why the connection ended, if known. */
  error?: RemoteSessionTypedError;
}

export interface WorkerStream {
  /**
   * Transfers bytes that form complete lines. The readable stream fails if the connection is lost, and ends if it is
   * closed.
   */
  stream: { readable: Readable; writable: Writable };
  /** Called by the owner to close the connection. `onClosed` is not called in this case. */
  close(): void;
  /** Ends a connection that no longer responds. The reason is sent to the worker, in case it can still receive it. */
  kill(reason: string): void;
  /** Grows as long as the worker is sending something, even in the middle of a long message. */
  bytesReceived(): number;
}

export interface DialOptions {
  workspaceUri: string;
  sessionName: string;
  token: string;
  /** Called at most once, unless the owner closed the connection. */
  onClosed(close: CloseRecord): void;
  webSocketFactory?: WebSocketFactory;
}

const workerConnectUrl = (workspaceUri: string, sessionName: string): string =>
  `${workerWebSocketBase(workspaceUri)}/session/${encodeURIComponent(sessionName)}/connect`;

/** Resolves when the connection is open. */
export async function dialWorkerStream(options: DialOptions): Promise<WorkerStream> {
  const { workspaceUri, sessionName, token, onClosed } = options;
  const connect = options.webSocketFactory ?? (await loadWebSocketFactory());
  const session = `for session '${sessionName}'`;
  let socket: WorkerSocket;
  try {
    socket = connect(workerConnectUrl(workspaceUri, sessionName), { Authorization: `Bearer ${token}` });
  } catch (cause) {
    throw new RemoteSessionError(`the worker connect WS url could not be derived ${session}`, cause);
  }
  return new Promise((resolve, reject) => {
    const fail = (message: string, cause?: unknown) => {
      clearTimeout(timer);
      socket.onopen = null;
      reject(new RemoteSessionError(`the worker connect WS did not ${message}`, cause));
    };
    const timer = setTimeout(() => {
      fail(`answer within ${DEFAULT_TIMEOUT_MS / 1000}s ${session}`);
      socket.close(NORMAL_CLOSE, 'dial timeout');
    }, DEFAULT_TIMEOUT_MS);
    socket.onerror = ({ message, error }) =>
      fail(`accept the connection ${session}${message && `: ${message}`}`, error);
    socket.onclose = ({ code }) => fail(`accept the connection ${session}: closed with code ${code}`);
    socket.onopen = () => {
      clearTimeout(timer);
      resolve(openLink(socket, onClosed));
    };
  });
}

function openLink(socket: WorkerSocket, onClosed: DialOptions['onClosed']): WorkerStream {
  let state: 'open' | 'closed by owner' | 'ended' = 'open';
  let heldBack = false;
  /** Why this side closed the connection. Stored here, because the worker only repeats our close code. */
  let lineTooLong: RemoteSessionError | undefined;

  const resume = () => {
    if (heldBack) socket.resume?.();
    heldBack = false;
  };
  const readable = new Readable({ read: resume });
  const writable = new Writable({
    write(chunk: Buffer, _encoding, done) {
      sendLines(chunk).then(() => done(), done);
    },
  });
  // Errors are reported through the individual calls. Without a listener, they would crash the application.
  for (const end of [readable, writable]) end.on('error', () => {});

  const lines = new LineSplitter();
  const sendLines = async (chunk: Buffer) => {
    if (state !== 'open') throw connectionClosed();
    for (const line of lines.push(chunk)) {
      const bytes = Buffer.byteLength(line) + 1;
      if (bytes > MAX_LINE_BYTES) {
        lineTooLong = new RemoteSessionError("client message exceeds the worker's 1 MiB line cap");
        socket.close(NORMAL_CLOSE, 'client line exceeds the worker cap');
        throw lineTooLong;
      }
      pings.sending(bytes);
      try {
        await socket.send(`${line}\n`);
      } catch (cause) {
        throw connectionClosed(cause);
      }
    }
  };

  const kill = (reason: string) => {
    if (state !== 'open') return;
    state = 'ended';
    pings.stop();
    readable.destroy(new Error(reason));
    socket.close(NORMAL_CLOSE, reason);
    socket.terminate();
    onClosed({ code: LOST, reason });
  };
  const pings = startPingCheck(
    socket,
    () => heldBack,
    () => kill(KEEPALIVE_PONG_TIMEOUT_REASON),
  );

  // The close event that follows an error contains all the information.
  socket.onerror = null;
  socket.onmessage = ({ data }) => {
    if (state === 'ended' || typeof data !== 'string') return;
    const wantsMore = readable.push(data.endsWith('\n') ? data : `${data}\n`);
    if (wantsMore || heldBack || readable.destroyed || state !== 'open') return;
    heldBack = true;
    socket.pause?.();
  };
  socket.onclose = ({ code, reason }) => {
    if (state === 'ended') return;
    const expected = state === 'closed by owner';
    state = 'ended';
    pings.stop();
    readable.push(null);
    if (!expected) onClosed({ code, reason, error: lineTooLong ?? classifyClose(code, reason) });
  };

  return {
    stream: { readable, writable },
    close() {
      if (state !== 'open') return;
      state = 'closed by owner';
      pings.stop();
      // Read the messages that were held back first, because the worker's response to the close comes after them.
      resume();
      socket.close(NORMAL_CLOSE, 'client closed');
    },
    kill,
    bytesReceived: () => socket.bytesReceived,
  };
}

/** A `RemoteSessionError` would end the running turn, although the agent is still working on it. */
const connectionClosed = (cause?: unknown): Error => new Error('the worker connection is closed', { cause });

function classifyClose(code: number, reason: string): RemoteSessionTypedError | undefined {
  const because = reason && `: ${reason}`;
  if (code === TAKEN_OVER) {
    return new RemoteSessionTakenOverError(`the remote session was taken over by another client${because}`);
  }
  if (code === HARNESS_EXITED) {
    return new RemoteSessionHarnessExitedError(`the remote session's harness exited${because}`);
  }
  return undefined;
}

/** Logs only the reasons defined here, because the worker's reasons could contain anything. */
export const closeReasonForLog = (reason: string): string | undefined =>
  reason === KEEPALIVE_PONG_TIMEOUT_REASON || reason === STALL_WIRE_REASON ? reason : undefined;

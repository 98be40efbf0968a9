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
import { DEFAULT_TIMEOUT_MS, workerWebSocketBase } from './workerApi';
import { loadWebSocketFactory, type WebSocketFactory, type WorkerSocket } from './workerSocket';

/** The worker's limit, in bytes and including the line feed. */
const MAX_LINE_BYTES = 1024 * 1024;
const KEEPALIVE_PING_INTERVAL_MS = 15_000;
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

export interface DeathReport {
  /** Reported to the code that reads the stream. */
  error: Error;
  /** Sent to the worker as the close reason. */
  wireReason: string;
}

export interface WorkerStream {
  /**
   * Transfers bytes that form complete lines. The readable stream fails if the connection is lost, and ends if it is
   * closed.
   */
  stream: { readable: Readable; writable: Writable };
  /** Called by the owner to close the connection. `onClosed` is not called in this case. */
  close(): void;
  /** Ends a connection that no longer responds. */
  kill(report: DeathReport): void;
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
  let pingUnanswered = false;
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
      if (Buffer.byteLength(line) + 1 > MAX_LINE_BYTES) {
        lineTooLong = new RemoteSessionError("client message exceeds the worker's 1 MiB line cap");
        socket.close(NORMAL_CLOSE, 'client line exceeds the worker cap');
        throw lineTooLong;
      }
      try {
        await socket.send(`${line}\n`);
      } catch (cause) {
        throw connectionClosed(cause);
      }
    }
  };

  const kill = ({ error, wireReason }: DeathReport) => {
    if (state !== 'open') return;
    state = 'ended';
    clearInterval(keepalive);
    readable.destroy(error);
    socket.close(NORMAL_CLOSE, wireReason);
    socket.terminate();
    onClosed({ code: LOST, reason: wireReason });
  };
  const keepalive = setInterval(() => {
    // While the stream is paused, pongs don't arrive either.
    if (heldBack) return;
    if (pingUnanswered) {
      const message = 'the worker connection stopped answering pings — no pong for 15s; the network path is gone';
      return kill({ error: new Error(message), wireReason: KEEPALIVE_PONG_TIMEOUT_REASON });
    }
    pingUnanswered = true;
    socket.ping();
  }, KEEPALIVE_PING_INTERVAL_MS);

  socket.onpong = () => {
    pingUnanswered = false;
  };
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
    clearInterval(keepalive);
    readable.push(null);
    if (!expected) onClosed({ code, reason, error: lineTooLong ?? classifyClose(code, reason) });
  };

  return {
    stream: { readable, writable },
    close() {
      if (state !== 'open') return;
      state = 'closed by owner';
      clearInterval(keepalive);
      // Read the messages that were held back first, because the worker's response to the close comes after them.
      resume();
      socket.close(NORMAL_CLOSE, 'client closed');
    },
    kill,
  };
}

const connectionClosed = (cause?: unknown): RemoteSessionError =>
  new RemoteSessionError('the worker connection is closed', cause);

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

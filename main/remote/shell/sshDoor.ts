// Connects to a workspace's SSH server, which is only reachable through a WebSocket of its worker: the "/ssh door".
import type { Duplex } from 'node:stream';
import type { WebSocket } from 'ws';
import { withDeadline } from '@/main/core/withDeadline';
import { DEFAULT_TIMEOUT_MS, workerWebSocketBase } from '../worker/workerApi';

/** The worker rejected the connection, and a retry can't help. */
export class SshDoorRefusalError extends Error {
  override name = 'SshDoorRefusalError';
}

/** Aborting the signal cancels a connection attempt or closes the resulting connection. */
export async function openSshDoor(workspaceUri: string, token: string, signal: AbortSignal): Promise<Duplex> {
  const url = `${workerWebSocketBase(workspaceUri)}/ssh`;
  const { WebSocket, createWebSocketStream } = await import('ws');
  signal.throwIfAborted();
  // Encrypted data can't be compressed.
  const socket = new WebSocket(url, { headers: { Authorization: `Bearer ${token}` }, perMessageDeflate: false });
  // Create the stream before the socket opens, because the server sends data first, which would otherwise be lost.
  const stream = createWebSocketStream(socket);
  // A half-open stream would not report that the connection was closed.
  stream.once('end', () => stream.destroy());
  // A socket that is closed while connecting emits an error, too.
  socket.on('error', () => {});
  stream.on('error', () => {});
  signal.addEventListener('abort', () => socket.terminate(), { once: true });
  const late = `The workspace /ssh door did not open within ${DEFAULT_TIMEOUT_MS / 1000}s.`;
  try {
    await withDeadline(DEFAULT_TIMEOUT_MS, opened(socket), late);
  } catch (error) {
    socket.terminate();
    signal.throwIfAborted();
    throw error;
  }
  return stream;
}

function opened(socket: WebSocket): Promise<void> {
  return new Promise((resolve, reject) => {
    socket.once('open', resolve);
    socket.once('unexpected-response', (_request, { statusCode = 0 }) => {
      const message = `The workspace /ssh connection failed: Unexpected server response: ${statusCode}`;
      reject(isRefusal(statusCode) ? new SshDoorRefusalError(message) : new Error(message));
    });
    socket.once('error', (error) => {
      reject(new Error(`The workspace /ssh connection failed: ${error.message}`, { cause: error }));
    });
    socket.once('close', (code, reason) => {
      const detail = reason.length > 0 ? `: ${reason.toString()}` : '';
      reject(new Error(`The workspace /ssh door closed before opening (${code})${detail}`));
    });
  });
}

const isRefusal = (status: number): boolean => status >= 400 && status < 500 && status !== 408 && status !== 429;

// The part of a WebSocket that a worker's stream needs. Tests and the simulation provide their own implementation.
import type { Socket } from 'node:net';
import type { WebSocket } from 'ws';

export interface WorkerSocket {
  onopen: (() => void) | null;
  /** `data` is a string for a text frame, and bytes for a binary frame. */
  onmessage: ((event: { data: unknown }) => void) | null;
  onerror: ((event: { message: string; error: unknown }) => void) | null;
  /** Called once. */
  onclose: ((event: { code: number; reason: string }) => void) | null;
  onpong: (() => void) | null;
  /** How much has arrived so far, including the message that is still arriving, but without pings and pongs. */
  readonly bytesReceived: number;
  /** Sends one text frame. If a promise is returned, it resolves when the frame has been sent. */
  send(text: string): void | Promise<void>;
  close(code: number, reason: string): void;
  ping(): void;
  /** Closes the connection without notifying the other side. */
  terminate(): void;
  /** Pauses incoming messages, including pongs. Can be missing if there is no real network connection. */
  pause?(): void;
  resume?(): void;
}

export type WebSocketFactory = (url: string, headers: Record<string, string>) => WorkerSocket;

/** Loads the library only when the first connection is opened. */
export async function loadWebSocketFactory(): Promise<WebSocketFactory> {
  const { WebSocket } = await import('ws');
  return (url, headers) => workerSocket(new WebSocket(url, { headers, perMessageDeflate: false }));
}

/** The size of a ping or pong without its content. */
const CONTROL_FRAME_BYTES = 2;

function workerSocket(ws: WebSocket): WorkerSocket {
  let connection: Socket | undefined;
  let controlBytes = 0;
  const socket: WorkerSocket = {
    onopen: null,
    onmessage: null,
    onerror: null,
    onclose: null,
    onpong: null,
    get bytesReceived() {
      return (connection?.bytesRead ?? 0) - controlBytes;
    },
    send: (text) =>
      new Promise((resolve, reject) => {
        ws.send(text, (error) => (error ? reject(error) : resolve()));
      }),
    close: (code, reason) => ws.close(code, reason),
    ping: () => ws.ping(),
    terminate: () => ws.terminate(),
    pause: () => ws.pause(),
    resume: () => ws.resume(),
  };
  ws.onopen = () => socket.onopen?.();
  ws.onmessage = ({ data }) => socket.onmessage?.({ data });
  // Keep this handler. Closing a socket while it connects emits an error, which would otherwise be uncaught.
  ws.onerror = ({ message, error }) => socket.onerror?.({ message, error });
  ws.onclose = ({ code, reason }) => socket.onclose?.({ code, reason });
  ws.on('upgrade', (response) => {
    connection = response.socket;
  });
  const countControlFrame = (content: Buffer) => {
    controlBytes += CONTROL_FRAME_BYTES + content.length;
  };
  ws.on('ping', countControlFrame);
  ws.on('pong', (content) => {
    countControlFrame(content);
    socket.onpong?.();
  });
  return socket;
}

// The WebSocket under a worker's stream, as much of it as the stream needs. Tests and the simulation bring their own.
import type { WebSocket } from 'ws';

export interface WorkerSocket {
  onopen: (() => void) | null;
  /** Text for a text frame, bytes for a binary one. */
  onmessage: ((event: { data: unknown }) => void) | null;
  onerror: ((event: { message: string; error: unknown }) => void) | null;
  /** Fires once. */
  onclose: ((event: { code: number; reason: string }) => void) | null;
  onpong: (() => void) | null;
  /** One text frame. The promise, where there is one, ends when the frame has left. */
  send(text: string): void | Promise<void>;
  close(code: number, reason: string): void;
  ping(): void;
  /** Drops the connection, without a word to the other side. */
  terminate(): void;
  /** Hold back what comes in, pongs too. A socket without a network has no need of them. */
  pause?(): void;
  resume?(): void;
}

export type WebSocketFactory = (url: string, headers: Record<string, string>) => WorkerSocket;

/** The library is loaded when the first connection is made. */
export async function loadWebSocketFactory(): Promise<WebSocketFactory> {
  const { WebSocket } = await import('ws');
  return (url, headers) => workerSocket(new WebSocket(url, { headers, perMessageDeflate: false }));
}

function workerSocket(ws: WebSocket): WorkerSocket {
  const socket: WorkerSocket = {
    onopen: null,
    onmessage: null,
    onerror: null,
    onclose: null,
    onpong: null,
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
  // Stays for good: closing a socket that still connects raises an error, which nobody else would catch.
  ws.onerror = ({ message, error }) => socket.onerror?.({ message, error });
  ws.onclose = ({ code, reason }) => socket.onclose?.({ code, reason });
  ws.on('pong', () => socket.onpong?.());
  return socket;
}

// Detects a lost network connection, which no event would report: sends pings, and notices when nothing arrives.
import type { WorkerSocket } from './workerSocket';

const PING_INTERVAL_MS = 15_000;
/** Even a slow connection transfers more than this between two pings. */
const MIN_BYTES_PER_INTERVAL = 128 * 1024;

export interface PingCheck {
  /** Call this for everything that is sent. */
  sending(bytes: number): void;
  stop(): void;
}

/** Takes over `onpong`. While the socket `isPaused`, nothing can arrive, so it isn't checked. */
export function startPingCheck(socket: WorkerSocket, isPaused: () => boolean, onLost: () => void): PingCheck {
  let bytesSent = 0;
  let bytesReceived = 0;
  /** How much was sent between the unanswered ping and the one before it. Undefined if every ping was answered. */
  let bytesBeforePing: number | undefined;
  let silentIntervals = 0;

  const timer = setInterval(() => {
    if (isPaused()) return;
    const isReceiving = socket.bytesReceived > bytesReceived;
    bytesReceived = socket.bytesReceived;
    silentIntervals = isReceiving || bytesBeforePing === undefined ? 0 : silentIntervals + 1;
    if (bytesBeforePing === undefined) {
      bytesBeforePing = bytesSent;
      bytesSent = 0;
      socket.ping();
    } else if (silentIntervals * MIN_BYTES_PER_INTERVAL > bytesBeforePing) {
      // A late pong alone proves nothing: it waits behind the data that is arriving, and its ping waits behind a long
      // message that is still being sent.
      onLost();
    }
  }, PING_INTERVAL_MS);

  socket.onpong = () => {
    bytesBeforePing = undefined;
  };
  return {
    sending: (bytes) => void (bytesSent += bytes),
    stop: () => clearInterval(timer),
  };
}

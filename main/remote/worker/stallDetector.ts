// Detects that a request gets no response although the connection itself seems to work.
import { isRecord } from '@/shared/utils/unknownValues';

const HANDSHAKE_LIMIT_MS = 30_000;
const LIMIT_MS = 120_000;

export interface StallDetector {
  outbound(message: unknown): void;
  inbound(message: unknown): void;
  /** Call this after the first requests, because later ones may take longer. */
  handshakeEnded(): void;
  dispose(): void;
}

type RequestId = string | number;

/**
 * Must receive every message in both directions. Calls `onStall` at most once. `bytesReceived` grows while a long
 * message is arriving, which can take minutes.
 */
export function createStallDetector(onStall: () => void, bytesReceived: () => number): StallDetector {
  const outstanding = new Set<RequestId>();
  /** Requests from the agent, such as questions to the user. Silence is normal while one of them is unanswered. */
  const awaitingAnswer = new Set<RequestId>();
  let limitMs = HANDSHAKE_LIMIT_MS;
  let timer: NodeJS.Timeout | undefined;
  let bytesAtStart = 0;
  let isDisposed = false;

  const stopTimer = () => {
    clearTimeout(timer);
    timer = undefined;
  };
  const startTimer = () => {
    bytesAtStart = bytesReceived();
    if (timer) timer.refresh();
    else timer = setTimeout(timeIsUp, limitMs);
  };
  const timeIsUp = () => {
    if (bytesReceived() > bytesAtStart) return startTimer();
    dispose();
    onStall();
  };
  const dispose = () => {
    isDisposed = true;
    stopTimer();
  };
  const updateTimer = (restart: boolean) => {
    if (isDisposed || outstanding.size === 0 || awaitingAnswer.size > 0) stopTimer();
    else if (restart || !timer) startTimer();
  };
  return {
    outbound(message) {
      note(message, outstanding, awaitingAnswer);
      // Outgoing messages alone must not delay the detection.
      updateTimer(false);
    },
    inbound(message) {
      note(message, awaitingAnswer, outstanding);
      updateTimer(true);
    },
    handshakeEnded() {
      limitMs = LIMIT_MS;
    },
    dispose,
  };
}

/** A request adds its id to the sender's set. A response removes the id from the other side's set. */
function note(message: unknown, opened: Set<RequestId>, answered: Set<RequestId>): void {
  if (!isRecord(message)) return;
  const { id, method } = message;
  if (typeof id !== 'string' && typeof id !== 'number') return;
  if (method === undefined) answered.delete(id);
  else opened.add(id);
}

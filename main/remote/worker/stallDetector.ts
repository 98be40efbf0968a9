// Detects that a request gets no response although the connection itself seems to work.
import { isRecord } from '@/shared/utils/unknownValues';

const STALL_THRESHOLD_MS = 120_000;

export interface StallDetector {
  outbound(message: unknown): void;
  inbound(message: unknown): void;
  dispose(): void;
}

type RequestId = string | number;

/** Must receive every message in both directions. Calls `onStall` at most once. */
export function createStallDetector(onStall: () => void, thresholdMs = STALL_THRESHOLD_MS): StallDetector {
  const outstanding = new Set<RequestId>();
  /** Requests from the agent, such as questions to the user. Silence is normal while one of them is unanswered. */
  const awaitingAnswer = new Set<RequestId>();
  let timer: NodeJS.Timeout | undefined;
  let isDisposed = false;

  const dispose = () => {
    isDisposed = true;
    clearTimeout(timer);
  };
  const stalled = () => {
    dispose();
    onStall();
  };
  const updateTimer = (restart: boolean) => {
    if (isDisposed || outstanding.size === 0 || awaitingAnswer.size > 0) {
      clearTimeout(timer);
      timer = undefined;
    } else if (!timer) {
      timer = setTimeout(stalled, thresholdMs);
    } else if (restart) {
      timer.refresh();
    }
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

// Notices when a request waits in silence, though the link itself looks alive.
import { isRecord } from '@/shared/utils/unknownValues';

const STALL_THRESHOLD_MS = 120_000;

export interface StallDetector {
  outbound(message: unknown): void;
  inbound(message: unknown): void;
  dispose(): void;
}

type RequestId = string | number;

/** Is handed every message of both directions, and calls `onStall` at most once. */
export function createStallDetector(onStall: () => void, thresholdMs = STALL_THRESHOLD_MS): StallDetector {
  const outstanding = new Set<RequestId>();
  /** Requests of the agent, such as a question to the user: while one is open, silence is expected. */
  const awaitingAnswer = new Set<RequestId>();
  let timer: NodeJS.Timeout | undefined;
  let over = false;

  const dispose = () => {
    over = true;
    clearTimeout(timer);
  };
  const stalled = () => {
    dispose();
    onStall();
  };
  const follow = (restart: boolean) => {
    if (over || outstanding.size === 0 || awaitingAnswer.size > 0) {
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
      // One who keeps sending must not put off the stall.
      follow(false);
    },
    inbound(message) {
      note(message, awaitingAnswer, outstanding);
      follow(true);
    },
    dispose,
  };
}

/** A request opens its id on the sender's side, an answer closes that of the other side. */
function note(message: unknown, opened: Set<RequestId>, answered: Set<RequestId>): void {
  if (!isRecord(message)) return;
  const { id, method } = message;
  if (typeof id !== 'string' && typeof id !== 'number') return;
  if (method === undefined) answered.delete(id);
  else opened.add(id);
}

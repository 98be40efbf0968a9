// The trace of the application's startup. It begins in the main process and includes the first load of the page.
import type { Page } from '@/shell/contract';

interface StartTrace {
  /** Identifies the trace to the page. */
  header: string;
  end(pageRequestedAt: number): void;
}

/** Null once the page has loaded. If the client loads after that, there is nothing left to trace. */
let trace: StartTrace | null | undefined;

export const provideStartTrace = (started: StartTrace): void => {
  if (trace !== null) trace = started;
};

/** Undefined if the application reports nothing, and for every load after the first. */
export const startTraceHeader = (): string | undefined => trace?.header;

/** Call this when the page is requested. */
export function traceFirstLoad(page: Page): void {
  const requestedAt = Date.now();
  page.once('loaded', () => {
    trace?.end(requestedAt);
    trace = null;
  });
}

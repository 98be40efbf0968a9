// The trace of the application's start. It begins in the main process, and the page's first load joins it.
import type { Page } from '@/shell/contract';

interface StartTrace {
  /** Names the trace to the page. */
  header: string;
  end(pageRequestedAt: number): void;
}

/** Null once the page has loaded: a client that comes only then has nothing left to trace. */
let trace: StartTrace | null | undefined;

export const provideStartTrace = (started: StartTrace): void => {
  if (trace !== null) trace = started;
};

/** Undefined in a run that reports nothing, and for every page after the first. */
export const startTraceHeader = (): string | undefined => trace?.header;

/** Called when the page is asked for. */
export function traceFirstLoad(page: Page): void {
  const requestedAt = Date.now();
  page.once('loaded', () => {
    trace?.end(requestedAt);
    trace = null;
  });
}

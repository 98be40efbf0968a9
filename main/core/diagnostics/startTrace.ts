// The trace of the application's start. It begins in the main process, and the page's first load joins it.

interface StartTrace {
  /** Names the trace to the page. */
  header: string;
  end(pageRequestedAt: number): void;
}

let trace: StartTrace | undefined;

export const provideStartTrace = (started: StartTrace): void => {
  trace = started;
};

/** Undefined in a run that reports nothing, and for every page after the first. */
export const startTraceHeader = (): string | undefined => trace?.header;

/** The page has loaded. */
export function endStartTrace(pageRequestedAt: number): void {
  trace?.end(pageRequestedAt);
  trace = undefined;
}

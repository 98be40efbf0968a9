// Collects errors and console output of the page until the crash-report client has loaded.

/** The same format as that of the client's own instrumentation. */
export type EarlyRecord =
  | { type: 'error'; data: { msg: string; url: string; line: number; column: number; error: unknown } }
  | { type: 'unhandledrejection'; data: PromiseRejectionEvent }
  | { type: 'console'; data: { level: ConsoleLevel; args: unknown[] } };

/** The console levels that are reported. */
export const CONSOLE_LEVELS = ['log', 'warn', 'error'] as const;
type ConsoleLevel = (typeof CONSOLE_LEVELS)[number];

const MAX_RECORDS = 100;

/** Returns a function that stops collecting and returns the records. It may be called more than once. */
export function keepEarlyRecords(): () => EarlyRecord[] {
  const records: EarlyRecord[] = [];
  const keep = (record: EarlyRecord) => {
    // The first records show why a startup failed, so later ones are dropped.
    if (records.length < MAX_RECORDS) records.push(record);
  };
  const onError = ({ message: msg, filename: url, lineno: line, colno: column, error }: ErrorEvent) =>
    keep({ type: 'error', data: { msg, url, line, column, error } });
  const onRejection = (data: PromiseRejectionEvent) => keep({ type: 'unhandledrejection', data });
  window.addEventListener('error', onError);
  window.addEventListener('unhandledrejection', onRejection);

  const restores = CONSOLE_LEVELS.map((level) => {
    const original = console[level];
    const keeping = (...args: unknown[]) => {
      keep({ type: 'console', data: { level, args } });
      original.apply(console, args);
    };
    console[level] = keeping;
    return () => {
      // If the client has replaced the function in the meantime, leave it.
      if (console[level] === keeping) console[level] = original;
    };
  });

  return () => {
    window.removeEventListener('error', onError);
    window.removeEventListener('unhandledrejection', onRejection);
    restores.forEach((restore) => restore());
    return records;
  };
}

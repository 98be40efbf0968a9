// Keeps what the page throws and logs until the crash-report client is there to take it.

/** As the client's own instruments tell it. */
export type EarlyRecord =
  | { type: 'error'; data: { msg: string; url: string; line: number; column: number; error: unknown } }
  | { type: 'unhandledrejection'; data: PromiseRejectionEvent }
  | { type: 'console'; data: { level: ConsoleLevel; args: unknown[] } };

/** What is sent of the console. */
export const CONSOLE_LEVELS = ['log', 'warn', 'error'] as const;
type ConsoleLevel = (typeof CONSOLE_LEVELS)[number];

const MAX_RECORDS = 100;

/** Gives a function that stops keeping them and hands over what there is; it may be called again. */
export function keepEarlyRecords(): () => EarlyRecord[] {
  const records: EarlyRecord[] = [];
  const keep = (record: EarlyRecord) => {
    // The first ones tell why a start went wrong.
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
      // By now it may be the client that listens there.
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

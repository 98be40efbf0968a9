// What the main process tells the makers about its failures. Whoever has something to report calls these functions at
// any time; what comes before the client has loaded waits for it, and without an address it goes nowhere.

export type ReportLevel = 'info' | 'warning' | 'error';

export interface Breadcrumb {
  category: string;
  level: ReportLevel;
  message: string;
  data?: Record<string, unknown>;
}

/** The client that reports are handed to. */
export interface CrashReportClient {
  captureException(error: unknown): void;
  captureMessage(message: string, level: ReportLevel): void;
  /** Goes with every later report; null takes it away. */
  setContext(key: string, context: Record<string, unknown> | null): void;
  addBreadcrumb(breadcrumb: Breadcrumb): void;
}

/** The latest are worth most. */
const MAX_WAITING = 100;

let client: CrashReportClient | undefined;
let isOff = false;
let waiting: ((client: CrashReportClient) => void)[] = [];

/** Hands over what has waited; null when this run reports nothing. */
export function provideCrashReportClient(provided: CrashReportClient | null): void {
  client = provided ?? undefined;
  isOff = provided === null;
  const calls = waiting;
  waiting = [];
  if (provided) for (const call of calls) call(provided);
}

function tell(call: (client: CrashReportClient) => void): void {
  if (client) call(client);
  else if (!isOff) waiting = [...waiting.slice(1 - MAX_WAITING), call];
}

export const captureException = (error: unknown): void => tell((to) => to.captureException(error));

export const captureMessage = (message: string, level: ReportLevel): void =>
  tell((to) => to.captureMessage(message, level));

export const setCrashContext = (key: string, context: Record<string, unknown> | null): void =>
  tell((to) => to.setContext(key, context));

export const addCrashBreadcrumb = (breadcrumb: Breadcrumb): void => tell((to) => to.addBreadcrumb(breadcrumb));

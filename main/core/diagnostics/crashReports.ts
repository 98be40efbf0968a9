// Reports failures of the main process to the developers. These functions can be called at any time: reports are queued
// until the client has loaded, and dropped if there is no address.
import { LateClient } from '@/shared/utils/lateClient';
import type { CodePosition } from '@/shell/contract';

export type ReportLevel = 'info' | 'warning' | 'error';

export interface Breadcrumb {
  category: string;
  level: ReportLevel;
  message: string;
  data?: Record<string, unknown>;
}

export interface ReportUser {
  id: string;
  email?: string;
  username?: string;
}

export type LogAttributes = Record<string, string | number | boolean>;

/** The client that sends the reports. */
export interface CrashReportClient {
  captureException(error: unknown): void;
  captureMessage(message: string, level: ReportLevel): void;
  /** The page did not respond for a while. `frames` shows what it was running, starting with the innermost call. */
  captureBlock(position: CodePosition): void;
  captureLog(level: 'warn' | 'error', message: string, attributes: LogAttributes): void;
  /** Adds the context to every later report; null removes it. */
  setContext(key: string, context: Record<string, unknown> | null): void;
  setUser(user: ReportUser | null): void;
  addBreadcrumb(breadcrumb: Breadcrumb): void;
  /** Forwards a report from the page's client. Returns the service's HTTP status, or 0 if there was no response. */
  relay(envelope: Uint8Array): Promise<number>;
  /** Resolves when all reports so far were sent or given up. */
  flush(timeoutMs: number): Promise<unknown>;
}

const client = new LateClient<CrashReportClient>();

/** Null if the application reports nothing. */
export const provideCrashReportClient = (provided: CrashReportClient | null): void => client.provide(provided);

const MAX_ERRORS_PER_MINUTE = 100;

let minuteStart = -Infinity;
let errorsThisMinute = 0;

/** An error that repeats endlessly must not keep the application busy with reports. */
export function captureException(error: unknown): void {
  const now = performance.now();
  if (now - minuteStart >= 60_000) [minuteStart, errorsThisMinute] = [now, 0];
  if (++errorsThisMinute <= MAX_ERRORS_PER_MINUTE) client.call((to) => to.captureException(error));
}

export const captureMessage = (message: string, level: ReportLevel): void =>
  client.call((to) => to.captureMessage(message, level));

export const captureBlock = (position: CodePosition): void => client.call((to) => to.captureBlock(position));

export const captureLog: CrashReportClient['captureLog'] = (level, message, attributes) =>
  client.call((to) => to.captureLog(level, message, attributes));

export const setCrashContext = (key: string, context: Record<string, unknown> | null): void =>
  client.call((to) => to.setContext(key, context));

/** The signed-in user; null if nobody is signed in. */
export const setCrashUser = (user: ReportUser | null): void => client.call((to) => to.setUser(user));

export const addCrashBreadcrumb = (breadcrumb: Breadcrumb): void => client.call((to) => to.addBreadcrumb(breadcrumb));

export const relayPageReport = async (envelope: Uint8Array): Promise<number> =>
  (await client.provided)?.relay(envelope) ?? 0;

/** Call this before ending the process. The time limit starts when the client has loaded, which can take seconds. */
export const flushCrashReports = async (timeoutMs: number): Promise<unknown> =>
  (await client.provided)?.flush(timeoutMs);

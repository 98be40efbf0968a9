// What the main process tells the makers about its failures. Whoever has something to report calls these functions at
// any time; what comes before the client has loaded waits for it, and without an address it goes nowhere.
import { setTimeout as delay } from 'node:timers/promises';
import { LateClient } from '@/shared/utils/lateClient';
import type { CallFrame } from '@/shell/contract';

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

/** The client that reports are handed to. */
export interface CrashReportClient {
  captureException(error: unknown): void;
  captureMessage(message: string, level: ReportLevel): void;
  /** The page did not answer for a while, and was here; the innermost place first. */
  captureBlock(frames: readonly CallFrame[]): void;
  captureLog(level: 'warn' | 'error', message: string, attributes: LogAttributes): void;
  /** Goes with every later report; null takes it away. */
  setContext(key: string, context: Record<string, unknown> | null): void;
  setUser(user: ReportUser | null): void;
  addBreadcrumb(breadcrumb: Breadcrumb): void;
  /** Hands on what the page's client sends. The service's status; 0 when it has not answered. */
  relay(envelope: Uint8Array): Promise<number>;
  /** Ends when everything so far was sent, or given up. */
  flush(timeoutMs: number): Promise<unknown>;
}

const client = new LateClient<CrashReportClient>();

/** Null when this run reports nothing. */
export const provideCrashReportClient = (provided: CrashReportClient | null): void => client.provide(provided);

const MAX_ERRORS_PER_MINUTE = 100;

let minuteStart = -Infinity;
let errorsThisMinute = 0;

/** What fails again and again would leave the application no time for anything but reports. */
export function captureException(error: unknown): void {
  const now = performance.now();
  if (now - minuteStart >= 60_000) [minuteStart, errorsThisMinute] = [now, 0];
  if (++errorsThisMinute <= MAX_ERRORS_PER_MINUTE) client.tell((to) => to.captureException(error));
}

export const captureMessage = (message: string, level: ReportLevel): void =>
  client.tell((to) => to.captureMessage(message, level));

export const captureBlock = (frames: readonly CallFrame[]): void => client.tell((to) => to.captureBlock(frames));

export const captureLog: CrashReportClient['captureLog'] = (level, message, attributes) =>
  client.tell((to) => to.captureLog(level, message, attributes));

export const setCrashContext = (key: string, context: Record<string, unknown> | null): void =>
  client.tell((to) => to.setContext(key, context));

/** Who is signed in; null when nobody is. */
export const setCrashUser = (user: ReportUser | null): void => client.tell((to) => to.setUser(user));

export const addCrashBreadcrumb = (breadcrumb: Breadcrumb): void => client.tell((to) => to.addBreadcrumb(breadcrumb));

export const relayPageReport = async (envelope: Uint8Array): Promise<number> =>
  (await client.provided)?.relay(envelope) ?? 0;

/** For whoever is about to end the process. */
export const flushCrashReports = (timeoutMs: number): Promise<unknown> =>
  Promise.race([client.provided.then((to) => to?.flush(timeoutMs)), delay(timeoutMs)]);

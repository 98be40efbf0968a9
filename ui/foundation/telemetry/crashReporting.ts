// The page's crash reports. What comes before the client has loaded waits for it; without an address nothing is loaded,
// and nothing kept.
import { afterFirstPaint } from './afterFirstPaint';
import type * as CrashClientModule from './crashClient';
import { keepEarlyRecords } from './earlyRecords';
import { telemetrySettings } from './telemetrySettings';

type CrashClient = typeof CrashClientModule;

/** A type, since the client takes records of any members. */
export type CrashReportUser = {
  id: string;
  email?: string;
  /** The account's display name. */
  username?: string;
};

/** The latest are worth most. */
const MAX_WAITING = 100;

/** Null when this run reports nothing. */
let client: CrashClient | null | undefined;
let waiting: ((client: CrashClient) => void)[] = [];
let starting: Promise<CrashClient | null> = Promise.resolve(null);

function settle(settled: CrashClient | null): CrashClient | null {
  client = settled;
  const calls = waiting;
  waiting = [];
  if (settled) for (const call of calls) call(settled);
  return settled;
}

async function start(): Promise<CrashClient | null> {
  const takeRecords = keepEarlyRecords();
  try {
    if (!(await telemetrySettings()).crashReports) return settle(null);
    await afterFirstPaint();
    const loaded = await import('./crashClient');
    loaded.startCrashClient(takeRecords());
    return settle(loaded);
  } catch (error) {
    console.error('[crashReporting] the client did not start:', error);
    return settle(null);
  } finally {
    takeRecords();
  }
}

/** The first step of the page's start: from here on nothing that fails is lost. */
export function initRendererCrashReporting(): void {
  starting = start();
}

/** Does something with the client as soon as there is one, and nothing in a run that reports nothing. */
export function withCrashClient(call: (client: CrashClient) => void): void {
  if (client) call(client);
  else if (client === undefined) waiting = [...waiting.slice(1 - MAX_WAITING), call];
}

/** Undefined also while it loads. */
export const currentCrashClient = (): CrashClient | undefined => client ?? undefined;

/** Waits for it; null when this run reports nothing. */
export const crashClient = (): Promise<CrashClient | null> => starting;

export const reportError = (error: unknown, extra?: Record<string, unknown>): void =>
  withCrashClient((to) => to.captureException(error, { extra }));

/** Goes with every later report; null takes it away. */
export const setCrashReportUser = (user: CrashReportUser | null): void => withCrashClient((to) => to.setUser(user));

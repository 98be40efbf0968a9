// The page's crash reports. Without an address no client is loaded, and nothing kept.
import type { ErrorEvent } from '@sentry/core';
import { beforeSend, MAX_ERROR_LENGTH } from '@/shared/utils/crashEvents';
import { LateClient } from '@/shared/utils/lateClient';
import { isIpcError } from '../errorMessage';
import { ipc } from '../ipc';
import type * as CrashClientModule from './crashClient';
import { CONSOLE_LEVELS, keepEarlyRecords } from './earlyRecords';
import { startLateClient } from './startLateClient';
import { telemetrySettings } from './telemetrySettings';

export type CrashClient = typeof CrashClientModule;

const client = new LateClient<CrashClient>();

/** What the main process says of a failure is for the user; a report gets the code. */
function withoutItsWords(event: ErrorEvent, thrown: unknown): ErrorEvent {
  if (!isIpcError(thrown)) return event;
  for (const exception of event.exception?.values ?? [])
    if (exception.value?.includes(thrown.message)) exception.value = thrown.code;
  return event;
}

/** The first step of the page's start: what fails from here on is reported. */
export function initRendererCrashReporting(): void {
  const takeRecords = keepEarlyRecords();
  const settings = telemetrySettings().then(({ crashReports }) => (crashReports ? true : null));
  void startLateClient('crashReporting', client, settings, async () => {
    const loaded = await import('./crashClient');
    loaded.startCrashClient({
      earlyRecords: takeRecords(),
      consoleLevels: [...CONSOLE_LEVELS],
      beforeSend: (event, { originalException }) => beforeSend(withoutItsWords(event, originalException)),
      maxValueLength: MAX_ERROR_LENGTH,
      send: ipc.sendCrashEnvelope,
    });
    return loaded;
  }).then(takeRecords);
}

/** Null when this run reports nothing. */
export const crashClient = (): Promise<CrashClient | null> => client.provided;

export const reportError = (error: unknown, extra?: Record<string, unknown>, tags?: Record<string, string>): void =>
  client.tell((to) => to.captureException(error, { extra, tags }));

/** Goes with every later report; null takes it away. */
export const setCrashReportUser = (user: { id: string; email: string; username: string } | null): void =>
  client.tell((to) => to.setUser(user));

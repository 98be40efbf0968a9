// The page's crash reports. Without an address for them, no client is loaded and nothing is kept.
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

/** An error from the main process has a message for the user. The report contains only the error's code instead. */
function withoutMessage(event: ErrorEvent, thrown: unknown): ErrorEvent {
  if (!isIpcError(thrown)) return event;
  for (const exception of event.exception?.values ?? [])
    if (exception.value?.includes(thrown.message)) exception.value = thrown.code;
  return event;
}

/** The first step of the page's startup. Everything that fails afterwards is reported. */
export function initRendererCrashReporting(): void {
  const takeRecords = keepEarlyRecords();
  const settings = telemetrySettings().then(({ crashReports }) => (crashReports ? true : null));
  void startLateClient('crashReporting', client, settings, async () => {
    const loaded = await import('./crashClient');
    loaded.startCrashClient({
      earlyRecords: takeRecords(),
      consoleLevels: [...CONSOLE_LEVELS],
      beforeSend: (event, { originalException }) => beforeSend(withoutMessage(event, originalException)),
      maxValueLength: MAX_ERROR_LENGTH,
      send: ipc.sendCrashEnvelope,
    });
    return loaded;
  }).then(takeRecords);
}

/** Null if the application doesn't send reports. */
export const crashClient = (): Promise<CrashClient | null> => client.provided;

export const reportError = (error: unknown, extra?: Record<string, unknown>, tags?: Record<string, string>): void =>
  client.call((to) => to.captureException(error, { extra, tags }));

/** Added to every later report. Null removes it. */
export const setCrashReportUser = (user: { id: string; email: string; username: string } | null): void =>
  client.call((to) => to.setUser(user));

// Starts crash reporting in the main process. The client loads in the background, and startup doesn't wait for it.
import { IS_PACKAGED } from '@/shared/constants/build';
import type { Page } from '@/shell/contract';
import { createLogger, type Logger, registerLogSink } from '../logging';
import type { CrashClient } from './crashClient';
import { captureBlock, captureException, provideCrashReportClient } from './crashReports';
import { createSentryLogSink, isTurnedOff } from './logBridge';
import { createEventHook, reportChildExit } from './reportRules';
import { crashReportDsn, isUnitTest } from './telemetrySettings';

const log = createLogger('sentry');

let starting: Promise<void> | undefined;

/** Only the first call has an effect. */
export const initSentry = (): Promise<void> => (starting ??= startReporting());

async function startReporting(): Promise<void> {
  const dsn = crashReportDsn();
  if (!dsn) {
    if (isUnitTest()) log.info('crash reporting runs dark');
    return provideCrashReportClient(null);
  }
  // Log lines from here on are queued until the client has loaded.
  const unregister = registerLogSink(createSentryLogSink());
  try {
    const { startCrashClient, traceStart } = await import('./crashClient');
    const { client, reports } = startCrashClient(dsn, createEventHook());
    provideCrashReportClient(reports);
    log.info('initialized (environment=production)');
    await enableMainProcessProfiling(client);
    traceStart();
  } catch (error) {
    unregister();
    provideCrashReportClient(null);
    log.error('init failed', error);
  }
}

async function enableMainProcessProfiling(client: CrashClient): Promise<void> {
  if (!IS_PACKAGED || isTurnedOff('VEXEL_SENTRY_PROFILING')) return;
  try {
    const { nodeProfilingIntegration } = await import('@sentry/profiling-node');
    client.addIntegration(nodeProfilingIntegration());
    log.info('main-process profiling enabled');
  } catch (error) {
    log.warn('main-process profiling unavailable (native cpu-profiler missing)', error);
  }
}

/** Reports when the page's process dies, and where the page hangs. */
export function reportPageFailures(page: Page): void {
  page.on('gone', (end) => reportChildExit('page', end));
  page.on('long-script', captureBlock);
}

/** Only reports the error; the process keeps running. */
export function handleUncaughtException(error: unknown, logger: Logger): void {
  logger.error('[main] uncaughtException', error);
  captureException(error);
}

export function handleUnhandledRejection(reason: unknown, logger: Logger): void {
  logger.error('[main] unhandledRejection', reason);
  captureException(reason);
}

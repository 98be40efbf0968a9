// Where the application sends crash reports and usage counts. A build without these addresses sends neither.
import { ANALYTICS_CAPTURE, ANALYTICS_ORIGINS, ANALYTICS_TOKEN, CRASH_REPORT_DSN } from '@/shared/constants/build';
import type { TelemetrySettings } from '@/shared/types/telemetry';
import { testOrigin } from '../testOrigin';

const CRASH_DSN_VARIABLE = 'VEXEL_TEST_CRASH_DSN';
const ANALYTICS_VARIABLE = 'VEXEL_TEST_ANALYTICS_HOST';

export const isUnitTest = (): boolean => process.env.NODE_ENV === 'test';

/** The crash-report service's address with its public key; undefined if nothing is reported. */
export function crashReportDsn(): string | undefined {
  if (isUnitTest()) return undefined;
  const isOnThisMachine = testOrigin(CRASH_DSN_VARIABLE) !== undefined;
  return (isOnThisMachine ? process.env[CRASH_DSN_VARIABLE] : CRASH_REPORT_DSN) || undefined;
}

/** A local server that replaces the analytics service in tests. The page must be allowed to connect to it. */
export const testAnalyticsHost = (): string | undefined => testOrigin(ANALYTICS_VARIABLE);

export function telemetrySettings(): TelemetrySettings {
  const testHost = testAnalyticsHost();
  const service = { token: ANALYTICS_TOKEN, host: ANALYTICS_ORIGINS[0], capture: ANALYTICS_CAPTURE };
  const analytics = testHost ? { token: 'test-token', host: testHost, capture: true } : service;
  return { crashReports: crashReportDsn() !== undefined, analytics: analytics.token ? analytics : null };
}

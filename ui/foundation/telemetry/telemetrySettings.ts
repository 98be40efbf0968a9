// Whether the application sends crash reports or usage counts. The page asks once; if that fails, nothing is sent.
import type { TelemetrySettings } from '@/shared/types/telemetry';
import { ipc } from '../ipc';

const OFF: TelemetrySettings = { crashReports: false, analytics: null };

let reading: Promise<TelemetrySettings> | undefined;

export const telemetrySettings = (): Promise<TelemetrySettings> =>
  (reading ??= ipc.getTelemetrySettings().catch(() => OFF));

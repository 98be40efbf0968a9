// Whether this run reports or counts anything. The page asks once, and a failed answer means that it does not.
import type { TelemetrySettings } from '@/shared/types/telemetry';
import { ipc } from '../ipc';

const OFF: TelemetrySettings = { crashReports: false, analytics: null };

let reading: Promise<TelemetrySettings> | undefined;

export const telemetrySettings = (): Promise<TelemetrySettings> =>
  (reading ??= ipc.getTelemetrySettings().catch(() => OFF));

// Crash reports and bug reports from the page: whether they are enabled, how they are sent, and the log files for them.
import { z } from 'zod';
import { relayPageReport, setCrashContext } from '@/main/core/diagnostics/crashReports';
import { telemetrySettings } from '@/main/core/diagnostics/telemetrySettings';
import { createLogger, readLogDirFiles } from '@/main/core/logging';
import { flushAcpTrace } from '@/main/sessionProvider/process/acpTrace';
import { type Handlers, on } from './registerHandler';
import type { IpcServices } from './services';

const log = createLogger('ipc');

const envelopeSchema = z.object({ envelope: z.instanceof(Uint8Array) });
const contextSchema = z.object({
  key: z.string().min(1).max(200),
  context: z.record(z.string(), z.unknown()).nullable(),
});

export function diagnosticsHandlers({ host }: IpcServices): Handlers {
  return {
    getTelemetrySettings: telemetrySettings,
    sendCrashEnvelope: on(envelopeSchema, ({ envelope }) => relayPageReport(envelope)),
    readLogDirFiles: () => {
      flushAcpTrace();
      return readLogDirFiles(host.paths.logsDir());
    },
    setSentryContext: on(contextSchema, ({ key, context }) => {
      log.debug({ dir: 'send', channel: 'setSentryContext', key });
      setCrashContext(key, context);
    }),
  };
}

// Crash reports and bug reports of the page: whether they go anywhere, their way out, and the log files.
import { z } from 'zod';
import { setCrashContext } from '@/main/core/diagnostics/crashReports';
import { envelopeUrl, postEnvelope } from '@/main/core/diagnostics/sendEnvelope';
import { crashReportDsn, telemetrySettings } from '@/main/core/diagnostics/telemetrySettings';
import { createLogger, readLogDirFiles } from '@/main/core/logging';
import { registerHandler, registerListener, registerPlainHandler, validate } from './registerHandler';
import type { IpcServices } from './services';

const log = createLogger('ipc');

const envelopeSchema = z.object({ envelope: z.instanceof(Uint8Array<ArrayBuffer>) });
const contextSchema = z.object({
  key: z.string().min(1).max(200),
  context: z.record(z.string(), z.unknown()).nullable(),
});

export function registerDiagnosticsHandlers({ channels, host }: IpcServices): string[] {
  return [
    registerPlainHandler(channels, 'getTelemetrySettings', telemetrySettings),
    registerHandler(channels, 'sendCrashEnvelope', async (payload) => {
      const { envelope } = validate('sendCrashEnvelope', envelopeSchema, payload);
      const dsn = crashReportDsn();
      if (!dsn) return 0;
      return postEnvelope(envelopeUrl(dsn), envelope).then(
        ({ status }) => status,
        () => 0,
      );
    }),
    registerListener(channels, 'setSentryContext', contextSchema, ({ key, context }) => {
      log.debug({ dir: 'send', channel: 'setSentryContext', key });
      setCrashContext(key, context);
    }),
    registerPlainHandler(channels, 'readLogDirFiles', () => readLogDirFiles(host.paths.logsDir())),
  ];
}

// Crash reports and bug reports from the page: whether they are enabled, how they are sent, and the log files for them.
import { z } from 'zod';
import { relayPageReport, setCrashContext } from '@/main/core/diagnostics/crashReports';
import { telemetrySettings } from '@/main/core/diagnostics/telemetrySettings';
import { createLogger, readLogDirFiles } from '@/main/core/logging';
import { flushAcpTrace } from '@/main/sessionProvider/process/acpTrace';
import { registerHandler, registerListener, registerPlainHandler, validate } from './registerHandler';
import type { IpcServices } from './services';

const log = createLogger('ipc');

const envelopeSchema = z.object({ envelope: z.instanceof(Uint8Array) });
const contextSchema = z.object({
  key: z.string().min(1).max(200),
  context: z.record(z.string(), z.unknown()).nullable(),
});

export function registerDiagnosticsHandlers({ channels, host }: IpcServices): string[] {
  return [
    registerPlainHandler(channels, 'getTelemetrySettings', telemetrySettings),
    registerHandler(channels, 'sendCrashEnvelope', (payload) =>
      relayPageReport(validate('sendCrashEnvelope', envelopeSchema, payload).envelope),
    ),
    registerListener(channels, 'setSentryContext', contextSchema, ({ key, context }) => {
      log.debug({ dir: 'send', channel: 'setSentryContext', key });
      setCrashContext(key, context);
    }),
    registerPlainHandler(channels, 'readLogDirFiles', () => {
      flushAcpTrace();
      return readLogDirFiles(host.paths.logsDir());
    }),
  ];
}

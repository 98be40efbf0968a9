// Forwards warnings and errors from the log to the crash-report service, with a rate limit and without repetitions.
import { createLogger, type LogRecord, type LogSink } from '../logging';
import { captureLog, type LogAttributes } from './crashReports';

export const SENTRY_LOG_CAP_PER_MINUTE = 100;
export const SENTRY_LOG_COOLDOWN_MS = 5_000;
const WINDOW_MS = 60_000;
const MAX_KEYS = 500;

/** Only these properties of a log record are sent. */
const SENTRY_LOG_ATTRS = [
  'scope',
  'channel',
  'sessionId',
  'acpSessionId',
  'eventType',
  'dir',
  'durationMs',
  'errorCode',
  'hasErrorData',
  'turnErrorKind',
  'httpStatusCode',
];

const log = createLogger('sentry');

function attributesOf(record: LogRecord): LogAttributes {
  const attributes: LogAttributes = {};
  for (const name of SENTRY_LOG_ATTRS) {
    const value = record[name];
    if (typeof value === 'string' || typeof value === 'number' || typeof value === 'boolean') attributes[name] = value;
  }
  return attributes;
}

export function bodyOf(record: LogRecord): string {
  if (record.message) return record.message;
  const pairs = Object.entries(attributesOf(record)).map(([name, value]) => `${name}=${value}`);
  return pairs.join(' ') || `${record.level} in ${record.scope ?? 'unknown'}`;
}

export const isTurnedOff = (variable: string): boolean => /^(?:0|false)$/.test(process.env[variable] ?? '');

/**
 * Runs within every log call, so it must be fast. Its own log lines are below the forwarded levels, which avoids a
 * loop.
 */
export function createSentryLogSink(): LogSink {
  if (isTurnedOff('VEXEL_SENTRY_LOGS')) {
    log.debug('sentry-logs bridge disabled (VEXEL_SENTRY_LOGS)');
    return () => {};
  }
  let windowStart = 0;
  let forwarded = 0;
  const forwardedAt = new Map<string, number>();

  return (record) => {
    const { level, message = '' } = record;
    if (level !== 'warn' && level !== 'error') return;
    const now = Date.now();
    if (now - windowStart >= WINDOW_MS) {
      windowStart = now;
      forwarded = 0;
    }
    if (forwarded >= SENTRY_LOG_CAP_PER_MINUTE) return log.debug({ droppedLevel: level }, 'sentry-logs drop (cap)');
    const attributes = attributesOf(record);
    const key = `${level}:${message}:${JSON.stringify(attributes)}`;
    const isFresh = (at: number | undefined) => at !== undefined && now - at < SENTRY_LOG_COOLDOWN_MS;
    if (isFresh(forwardedAt.get(key))) return log.debug({ droppedLevel: level }, 'sentry-logs drop (cooldown)');
    if (forwardedAt.size > MAX_KEYS) {
      for (const [other, at] of forwardedAt) if (!isFresh(at)) forwardedAt.delete(other);
    }
    forwardedAt.set(key, now);
    forwarded += 1;
    captureLog(level, bodyOf(record), attributes);
  };
}

/*
 * Checks which log records and exceptions reach the crash-report client, and how many. A fake
 * client is provided before each test; a record passes through the sink to its `captureLog`, whose
 * calls the tests then read. Fake timers move the clock across the one-minute window and the
 * cooldown. The sink keeps its count and the messages it has seen to itself, so a new sink starts
 * empty.
 */
import { afterEach, beforeEach, expect, it, vi } from 'vitest';
import type { LogRecord } from '../logging';
import { captureException, type CrashReportClient, provideCrashReportClient } from './crashReports';
import { bodyOf, createSentryLogSink, SENTRY_LOG_CAP_PER_MINUTE, SENTRY_LOG_COOLDOWN_MS } from './logBridge';

const captureLog = vi.fn();
const bodies = () => captureLog.mock.calls.map(([, body]) => String(body));
const record = (message?: string, more: Partial<LogRecord> = {}): LogRecord => ({
  ts: '',
  level: 'warn',
  scope: 'test',
  ...(message !== undefined && { message }),
  ...more,
});

beforeEach(() => {
  vi.useFakeTimers();
  captureLog.mockReset();
  provideCrashReportClient({ captureLog } as unknown as CrashReportClient);
});
afterEach(() => vi.useRealTimers());

it('forwards warnings and errors, up to a hundred a minute', () => {
  const sink = createSentryLogSink();
  sink(record('fine', { level: 'info' }));
  // The messages differ, so the cooldown doesn't apply and only the cap stops them.
  for (let n = 0; n < 150; n++) sink(record(`w${n}`));
  expect(bodies()).toEqual(Array.from({ length: SENTRY_LOG_CAP_PER_MINUTE }, (_, n) => `w${n}`));
  vi.advanceTimersByTime(60_000);
  sink(record('later', { level: 'error' }));
  expect(captureLog).toHaveBeenLastCalledWith('error', 'later', { scope: 'test' });
});

it('reports up to a hundred errors a minute, so that a flood does not block the application', () => {
  const client = { captureException: vi.fn() };
  provideCrashReportClient(client as unknown as CrashReportClient);
  // Exceptions with the same message all count towards the limit; repetitions are not merged here.
  for (let n = 0; n < 150; n++) captureException(new Error('again'));
  expect(client.captureException).toHaveBeenCalledTimes(100);
  vi.advanceTimersByTime(60_000);
  captureException(new Error('later'));
  expect(client.captureException).toHaveBeenCalledTimes(101);
});

it('forwards a message that keeps repeating once in five seconds', () => {
  const sink = createSentryLogSink();
  // Sends at 0, 1,000 and so on up to 5,000 ms. The record at 5,000 passes, because the cooldown
  // covers only less than that.
  for (let ms = 0; ms <= SENTRY_LOG_COOLDOWN_MS; ms += 1_000) {
    sink(record('again'));
    vi.advanceTimersByTime(1_000);
  }
  expect(bodies()).toEqual(['again', 'again']);
  // The session is part of the key, so this is no repetition.
  sink(record('again', { sessionId: 's2' }));
  expect(bodies()).toHaveLength(3);
});

it('sends only the properties on its list', () => {
  createSentryLogSink()(
    record(undefined, { scope: 'ipc', channel: 'send', dir: 'request', prompt: 'secret', cwd: {} }),
  );
  expect(captureLog).toHaveBeenCalledWith('warn', 'scope=ipc channel=send dir=request', {
    scope: 'ipc',
    channel: 'send',
    dir: 'request',
  });
  // A null scope is not sent as an attribute, which leaves only the level for the text.
  expect(bodyOf(record(undefined, { scope: null }))).toBe('warn in unknown');
});

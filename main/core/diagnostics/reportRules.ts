// Decides which events of the main process are reported, and what is added to them.
import type { ErrorEvent, Event, EventHint } from '@sentry/core';
import type { CodePosition, PageEvents } from '@/shell/contract';
import { loggedMessage } from '../errors';
import { isAppQuitting } from '../quitting';
import { getCurrentWindow } from '../window/mainWindow';
import { captureMessage } from './crashReports';
import { addAllocBytes } from './memory/counters';

const CHILD_PROCESS_EXIT_MESSAGE = /^'.*' process exited with '([\w-]+)'$/;

/** Returns why a child process ended, if the event reports that; otherwise null. */
export const childProcessExitReason = (message: unknown): string | null =>
  (typeof message === 'string' && CHILD_PROCESS_EXIT_MESSAGE.exec(message)?.[1]) || null;

export function reportChildExit(name: string, { reason }: PageEvents['gone']): void {
  if (reason !== 'clean-exit') captureMessage(`'${name}' process exited with '${reason}'`, 'error');
}

const BLOCK_TYPE = 'ApplicationNotResponding';
const BLOCK_REPORT_INTERVAL_MS = 10 * 60_000;

export const blockEvent = ({ functionName, url, line, column }: CodePosition): Event => ({
  level: 'error',
  exception: {
    values: [
      {
        type: BLOCK_TYPE,
        value: 'The page did not respond for more than a second',
        mechanism: { type: 'ANR', handled: false },
        stacktrace: {
          frames: [{ function: functionName || '?', filename: url, lineno: line, colno: column, in_app: true }],
        },
      },
    ],
  },
});

/** Limits the reports of a page that keeps hanging. */
function rateLimitAnr(): (event: Event) => boolean {
  let last = -Infinity;
  return (event) => {
    if (event.exception?.values?.[0]?.type !== BLOCK_TYPE) return true;
    const now = performance.now();
    if (now - last < BLOCK_REPORT_INTERVAL_MS) return false;
    last = now;
    return true;
  };
}

/** Replaces the messages of an error and its causes with the text that may appear in logs. */
function redactMessages(event: Event, thrown: unknown): void {
  const exceptions = event.exception?.values ?? [];
  let error = thrown;
  for (let depth = 0; depth < exceptions.length && error instanceof Error; depth += 1) {
    const { message } = error;
    for (const exception of exceptions) if (exception.value === message) exception.value = loggedMessage(error);
    error = error.cause;
  }
}

export type EventHook = (event: ErrorEvent, hint?: EventHint) => ErrorEvent | null;

export function createEventHook(): EventHook {
  const passesLimit = rateLimitAnr();
  return (event, hint) => {
    redactMessages(event, hint?.originalException);
    const exitReason = childProcessExitReason(event.message);
    if (exitReason) {
      const window = getCurrentWindow();
      const openWindows = window && !window.isDestroyed() ? '1' : '0';
      event.tags = { ...event.tags, appQuitting: String(isAppQuitting()), openWindows };
      // These processes are ended by the shutdown itself.
      if (exitReason === 'killed' && isAppQuitting()) return null;
    }
    if (!passesLimit(event)) return null;
    addAllocBytes('sentry_event_payload', JSON.stringify(event).length);
    return event;
  };
}

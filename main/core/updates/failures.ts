// Converts an update error into a reason that the user can act on, and decides whether it is reported to the
// developers.
import { captureException } from '@/main/core/diagnostics/crashReports';
import { errorMessage } from '@/main/core/errors';
import { createLogger } from '@/main/core/logging';
import type { UpdateFailureReason } from '@/shared/types/updates';
import { isRecord } from '@/shared/utils/unknownValues';

const log = createLogger('autoUpdater');

/** The first match counts. macOS reports errors of its administrator prompt as numbers. */
const REASONS: readonly [RegExp, UpdateFailureReason][] = [
  [/read-only volume/i, 'readOnlyVolume'],
  [/\b(?:ENOSPC|EDQUOT)\b|no space left|quota exceeded/i, 'diskFull'],
  [/osstatus\D{0,24}-6000[57]\b/i, 'authorizationDenied'],
  [/osstatus\D{0,24}-60006\b/i, 'authorizationFailed'],
  [
    /\b(?:ENOTFOUND|EAI_AGAIN|ENETUNREACH|ENETDOWN|EHOSTUNREACH|EHOSTDOWN|ETIMEDOUT|ECONNRESET|ECONNREFUSED)\b/i,
    'network',
  ],
  [/\b(?:UND_ERR_\w+|AbortError|TimeoutError|HTTP 5\d\d)\b|net::ERR_HTTP\w*/i, 'network'],
  [/operation was aborted|aborted due to timeout/i, 'network'],
];

export function classifyUpdateError(error: unknown): UpdateFailureReason {
  const text = formatErrorWithCause(error);
  return REASONS.find(([pattern]) => pattern.test(text))?.[1] ?? 'generic';
}

/** A `fetch` error only says that the request failed. The reason is in its cause, sometimes only as a code. */
export function formatErrorWithCause(error: unknown): string {
  const message = errorMessage(error);
  const cause = error instanceof Error ? error.cause : undefined;
  if (!(cause instanceof Error)) return message;
  const code = isRecord(cause) && typeof cause.code === 'string' ? cause.code : '';
  const detail = `${message} ${cause.message}`.includes(code) ? cause.message : `${code} ${cause.message}`.trim();
  return `${message} (${detail})`;
}

/** Problems with the user's network, disk or permissions are not reported, because the developers can't fix them. */
export function reportUpdateFailure(error: unknown, logLine: string): void {
  const detail = formatErrorWithCause(error);
  if (classifyUpdateError(error) !== 'generic') return log.warn(logLine, detail);
  captureException(error);
  log.error(logLine, detail);
}

export const isCancellationError = (error: unknown): boolean =>
  error instanceof Error && error.name === 'CancellationError';

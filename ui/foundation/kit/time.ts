// Formats durations and times. Times are milliseconds since the epoch.
const MINUTE = 60_000;
const HOUR = 60 * MINUTE;
const DAY = 24 * HOUR;
const WEEK = 7 * DAY;

/** Whole seconds as "1h 2m 5s". */
export function formatDuration(totalSeconds: number): string {
  const hours = Math.floor(totalSeconds / 3600);
  const minutes = Math.floor((totalSeconds % 3600) / 60);
  const seconds = totalSeconds % 60;
  if (hours > 0) return `${hours}h ${minutes}m ${seconds}s`;
  return minutes > 0 ? `${minutes}m ${seconds}s` : `${seconds}s`;
}

export const elapsedSecondsFrom = (startedAt: number | undefined, now = Date.now()): number =>
  startedAt === undefined ? 0 : Math.max(0, Math.floor((now - startedAt) / 1000));

/** Creating a formatter is much slower than using one, and conversations show many times. */
const formatters = new Map<string, Intl.DateTimeFormat>();

/**
 * Formats a time in the current time zone. A formatter would keep the time zone in which it was created, even after the
 * user has travelled. So it formats UTC, and receives the time at which clocks in UTC show the local time.
 */
export function formatTime(time: number, options: Intl.DateTimeFormatOptions, locale?: string): string {
  const key = `${locale ?? ''} ${JSON.stringify(options)}`;
  let formatter = formatters.get(key);
  if (!formatter) {
    formatter = new Intl.DateTimeFormat(locale, { ...options, timeZone: 'UTC' });
    formatters.set(key, formatter);
  }
  return formatter.format(time - new Date(time).getTimezoneOffset() * MINUTE);
}

function shortDateLabel(time: number, now: number, locale?: string): string {
  const sameYear = new Date(time).getFullYear() === new Date(now).getFullYear();
  return formatTime(time, { month: 'short', day: 'numeric', ...(sameYear ? {} : { year: 'numeric' }) }, locale);
}

/** How long ago the time was or, after a week, its date. */
export function relativeLabel(time: number, now: number, locale?: string): string {
  const age = now - time;
  if (age < MINUTE) return 'just now';
  if (age < HOUR) return `${Math.floor(age / MINUTE)}m ago`;
  if (age < DAY) return `${Math.floor(age / HOUR)}h ago`;
  if (age < 2 * DAY) return 'yesterday';
  if (age < WEEK) return `${Math.floor(age / DAY)}d ago`;
  return shortDateLabel(time, now, locale);
}

export const fullTimestamp = (time: number, locale?: string): string =>
  formatTime(time, { dateStyle: 'medium', timeStyle: 'short' }, locale);

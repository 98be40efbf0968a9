// Compares the times of sessions, which are numbers in old records and ISO strings in new ones.

type Timestamp = string | number | undefined;

/** Epoch milliseconds, or NaN if the text is not a valid time. */
export function timestampMs(value: Timestamp): number {
  if (typeof value === 'number') return value;
  const asNumber = Number(value ?? '');
  return Number.isNaN(asNumber) ? Date.parse(value ?? '') : asNumber;
}

/** Returns the value if it is a valid time in epoch milliseconds, otherwise undefined. */
export const asEpochMs = (value: unknown): number | undefined =>
  typeof value === 'number' && !Number.isNaN(new Date(value).getTime()) ? value : undefined;

/** Sorts older times first. If a time is invalid, both are compared as strings. */
export function compareTimestamps(a: Timestamp, b: Timestamp): number {
  const difference = timestampMs(a) - timestampMs(b);
  return Number.isNaN(difference) ? String(a ?? '').localeCompare(String(b ?? '')) : difference;
}

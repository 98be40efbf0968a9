// The order of session times, which old records hold as numbers and new ones as ISO texts.

type Timestamp = string | number | undefined;

/** Epoch milliseconds, or NaN for a text that names no time. */
export function timestampMs(value: Timestamp): number {
  if (typeof value === 'number') return value;
  const asNumber = Number(value ?? '');
  return Number.isNaN(asNumber) ? Date.parse(value ?? '') : asNumber;
}

/** The value when it is epoch milliseconds that a date can hold, else nothing. */
export const asEpochMs = (value: unknown): number | undefined =>
  typeof value === 'number' && !Number.isNaN(new Date(value).getTime()) ? value : undefined;

/** Older before newer; times that cannot be read compare as texts. */
export function compareTimestamps(a: Timestamp, b: Timestamp): number {
  const difference = timestampMs(a) - timestampMs(b);
  return Number.isNaN(difference) ? String(a ?? '').localeCompare(String(b ?? '')) : difference;
}

import { afterEach, expect, it, vi } from 'vitest';
import { elapsedSecondsFrom, formatDuration, fullTimestamp, relativeLabel } from './time';

afterEach(() => vi.unstubAllEnvs());

it.each([
  [0, '0s'],
  [59, '59s'],
  [60, '1m 0s'],
  [3600, '1h 0m 0s'],
  [3725, '1h 2m 5s'],
  [86_400, '24h 0m 0s'],
])('writes %i seconds as %s', (seconds, text) => expect(formatDuration(seconds)).toBe(text));

const NOW = new Date(2025, 5, 15, 12).getTime();
it.each([
  [-60_000, 'just now'],
  [59_999, 'just now'],
  [60_000, '1m ago'],
  [3_599_999, '59m ago'],
  [3_600_000, '1h ago'],
  [86_399_999, '23h ago'],
  [86_400_000, 'yesterday'],
  [172_799_999, 'yesterday'],
  [172_800_000, '2d ago'],
  [604_799_999, '6d ago'],
  [604_800_000, 'Jun 8'],
  [365 * 86_400_000, 'Jun 15, 2024'],
])('describes an age of %i ms as %s', (age, label) => expect(relativeLabel(NOW - age, NOW, 'en-US')).toBe(label));

it('counts whole seconds, and none if the start is in the future', () => {
  expect([
    elapsedSecondsFrom(undefined),
    elapsedSecondsFrom(NOW + 1, NOW),
    elapsedSecondsFrom(NOW - 1999, NOW),
  ]).toEqual([0, 0, 1]);
  expect(fullTimestamp(NOW, 'en-US').replaceAll('\u202f', ' ')).toBe('Jun 15, 2025, 12:00 PM');
});

it.each([
  ['America/Denver', 'Jun 15, 2025, 12:00 PM'],
  // In winter, it has the same time as Denver.
  ['America/Phoenix', 'Jun 15, 2025, 11:00 AM'],
  ['Asia/Kolkata', 'Jun 15, 2025, 11:30 PM'],
])('follows the user to the time zone %s', (zone, label) => {
  vi.stubEnv('TZ', zone);
  expect(fullTimestamp(Date.UTC(2025, 5, 15, 18), 'en-US').replaceAll('\u202f', ' ')).toBe(label);
});

import { afterEach, describe, expect, it, vi } from 'vitest';
import { taskScheduleSchema, type TaskSchedule } from '@/shared/types/scheduledTask';
import { describeSchedule, formatRunTimestamp, nextOccurrence, schedulesEqual } from './schedule';

afterEach(() => vi.unstubAllEnvs());

const weekly = (...weekdays: number[]): TaskSchedule => ({ frequency: 'weekly', time: '09:00', weekdays });
const monthly = (dayOfMonth: number): TaskSchedule => ({ frequency: 'monthly', time: '09:00', dayOfMonth });
const daily = (time: string): TaskSchedule => ({ frequency: 'daily', time });
const hourly = (minute: number): TaskSchedule => ({ frequency: 'hourly', minute });

describe.each<[zone: string, cases: [TaskSchedule, after: string, ...next: string[]][]]>([
  [
    'UTC',
    [
      [daily('09:00'), '2026-03-05T08:59:59.999Z', '2026-03-05T09:00Z', '2026-03-06T09:00Z'],
      [{ frequency: 'weekdays', time: '09:00' }, '2026-03-06T09:00Z', '2026-03-09T09:00Z'],
      [weekly(3, 1), '2026-03-04T09:00Z', '2026-03-09T09:00Z', '2026-03-11T09:00Z'],
      [monthly(31), '2027-12-31T09:00Z', '2028-01-31T09:00Z', '2028-02-29T09:00Z', '2028-03-31T09:00Z'],
      [monthly(30), '2026-01-30T09:00Z', '2026-02-28T09:00Z', '2026-03-30T09:00Z'],
      [hourly(5), '2026-03-05T10:04:59Z', '2026-03-05T10:05Z', '2026-03-05T11:05Z'],
    ],
  ],
  [
    'Europe/Berlin',
    [
      // The clock skips from 02:00 to 03:00.
      [daily('02:30'), '2026-03-28T12:00Z', '2026-03-29T01:00Z', '2026-03-30T00:30Z'],
      [daily('03:30'), '2026-03-28T12:00Z', '2026-03-29T01:30Z'],
      // The clock goes back from 03:00 to 02:00.
      [daily('02:30'), '2026-10-24T12:00Z', '2026-10-25T00:30Z', '2026-10-26T01:30Z'],
      [hourly(30), '2026-10-25T00:00Z', '2026-10-25T00:30Z', '2026-10-25T01:30Z', '2026-10-25T02:30Z'],
    ],
  ],
  // The day starts at 01:00.
  ['Africa/Cairo', [[daily('00:15'), '2026-04-23T12:00Z', '2026-04-23T22:00Z', '2026-04-24T21:15Z']]],
  ['Asia/Kathmandu', [[hourly(0), '2026-03-05T10:00Z', '2026-03-05T10:15Z', '2026-03-05T11:15Z']]],
  [
    'Australia/Lord_Howe',
    // The clock goes back half an hour, from 02:00 to 01:30.
    [[hourly(45), '2026-04-04T14:00Z', '2026-04-04T14:45Z', '2026-04-04T15:15Z', '2026-04-04T16:15Z']],
  ],
])('in %s', (zone, cases) => {
  it.each(cases)('%j fires after %s at %s', (schedule, after, ...next) => {
    vi.stubEnv('TZ', zone);
    let from = Date.parse(after);
    for (const expected of next) {
      from = nextOccurrence(schedule, from)!;
      expect(new Date(from).toISOString()).toBe(new Date(expected).toISOString());
    }
  });
});

it('describes when a task and a run are due', () => {
  expect(
    [
      { frequency: 'manual' } as const,
      hourly(5),
      daily('07:00'),
      weekly(5, 1, 0),
      monthly(1),
      monthly(12),
      monthly(23),
    ].map(describeSchedule),
  ).toEqual([
    'Manual',
    'Hourly at :05',
    'Daily at 07:00',
    'Every Sun, Mon, Fri at 09:00',
    'Monthly on the 1st at 09:00',
    'Monthly on the 12th at 09:00',
    'Monthly on the 23rd at 09:00',
  ]);
  expect(formatRunTimestamp(new Date(2026, 2, 5, 0, 7).getTime())).toBe('Mar 5, 00:07');
});

it('recognises schedules that fire at the same times', () => {
  expect(schedulesEqual(weekly(1, 3), weekly(3, 1))).toBe(true);
  for (const other of [weekly(1, 4), weekly(1), weekly(1, 3, 4), daily('09:00'), hourly(0)]) {
    expect([schedulesEqual(weekly(1, 3), other), schedulesEqual(other, weekly(1, 3))]).toEqual([false, false]);
  }
  expect(schedulesEqual(monthly(1), monthly(2))).toBe(false);
  expect(schedulesEqual(daily('09:00'), { frequency: 'weekdays', time: '09:00' })).toBe(false);
});

it.each(['9:00', '24:00', '09:60', '09:00 '])('rejects "%s" as a time', (time) => {
  expect(taskScheduleSchema.safeParse(daily(time)).error?.issues).toMatchObject([{ message: 'expected HH:mm' }]);
});

// When a schedule fires next, and how it reads. Instants are epoch milliseconds; clock times are those of the machine's
// time zone at the moment of asking, with its changes between summer and winter.
import type { TaskSchedule } from '@/shared/types/scheduledTask';

const MINUTE_MS = 60_000;
export const WEEKDAY_SHORT = ['Sun', 'Mon', 'Tue', 'Wed', 'Thu', 'Fri', 'Sat'] as const;

export const MONTH_SHORT = [
  'Jan',
  'Feb',
  'Mar',
  'Apr',
  'May',
  'Jun',
  'Jul',
  'Aug',
  'Sep',
  'Oct',
  'Nov',
  'Dec',
] as const;

type TimedSchedule = Extract<TaskSchedule, { time: string }>;
type DayTest = (year: number, month: number, day: number, weekday: number) => boolean;

/** Months count from January, 0. */
export const daysInMonth = (year: number, month: number): number => new Date(year, month + 1, 0).getDate();

/** The first instant after `after` at which the schedule fires; null for one that never does by itself. */
export function nextOccurrence(schedule: TaskSchedule, after: number): number | null {
  switch (schedule.frequency) {
    case 'manual':
      return null;
    case 'hourly':
      return nextHourly(schedule.minute, after);
    case 'daily':
      return nextTimed(schedule, after, () => true);
    case 'weekdays':
      return nextTimed(schedule, after, (_year, _month, _day, weekday) => weekday >= 1 && weekday <= 5);
    case 'weekly':
      return nextTimed(schedule, after, (_year, _month, _day, weekday) => schedule.weekdays.includes(weekday));
    case 'monthly':
      return nextTimed(
        schedule,
        after,
        (year, month, day) => day === Math.min(schedule.dayOfMonth, daysInMonth(year, month)),
      );
  }
}

/** Some time zones are off by half an hour, so the minute is looked up on the local clock. */
function nextHourly(minute: number, after: number): number {
  let instant = (Math.floor(after / MINUTE_MS) + 1) * MINUTE_MS;
  while (new Date(instant).getMinutes() !== minute) instant += MINUTE_MS;
  return instant;
}

function nextTimed({ time }: TimedSchedule, after: number, isOn: DayTest): number | null {
  const [hour = 0, minute = 0] = time.split(':').map(Number);
  const start = new Date(after);
  // A monthly schedule waits 31 days at most.
  for (let ahead = 0; ahead <= 31; ahead++) {
    const date = new Date(start.getFullYear(), start.getMonth(), start.getDate() + ahead, 12);
    const [year, month, day] = [date.getFullYear(), date.getMonth(), date.getDate()];
    if (!isOn(year, month, day, date.getDay())) continue;
    const instant = wallTimeToEpoch(year, month, day, hour, minute);
    if (instant > after) return instant;
  }
  return null;
}

const wallMinutesOf = (instant: number): number => {
  const date = new Date(instant);
  return date.getHours() * 60 + date.getMinutes();
};

/** A time that the day has twice is its first; one that the day skips is the first minute that it has after it. */
export function wallTimeToEpoch(year: number, month: number, day: number, hour: number, minute: number): number {
  const wanted = hour * 60 + minute;
  let high = new Date(year, month, day, hour, minute).getTime();
  if (wallMinutesOf(high) === wanted) return high;
  let low = new Date(year, month, day).getTime();
  while (high - low > 1) {
    const middle = low + Math.floor((high - low) / 2);
    if (wallMinutesOf(middle) >= wanted) high = middle;
    else low = middle;
  }
  return new Date(high).setSeconds(0, 0);
}

/** Whether both fire at the same moments. */
export function schedulesEqual(a: TaskSchedule, b: TaskSchedule): boolean {
  if (a.frequency === 'hourly') return b.frequency === 'hourly' && a.minute === b.minute;
  if (a.frequency === 'manual' || a.frequency !== b.frequency) return a.frequency === b.frequency;
  if (!('time' in b) || a.time !== b.time) return false;
  if (a.frequency === 'monthly') return b.frequency === 'monthly' && a.dayOfMonth === b.dayOfMonth;
  if (a.frequency !== 'weekly' || b.frequency !== 'weekly') return true;
  const days = new Set([...a.weekdays, ...b.weekdays]);
  return [...days].every((day) => a.weekdays.includes(day) && b.weekdays.includes(day));
}

function ordinal(day: number): string {
  const isTeen = day >= 11 && day <= 13;
  const suffix = isTeen ? undefined : ['th', 'st', 'nd', 'rd'][day % 10];
  return `${day}${suffix ?? 'th'}`;
}

export function describeSchedule(schedule: TaskSchedule): string {
  switch (schedule.frequency) {
    case 'manual':
      return 'Manual';
    case 'hourly':
      return `Hourly at :${String(schedule.minute).padStart(2, '0')}`;
    case 'daily':
      return `Daily at ${schedule.time}`;
    case 'weekdays':
      return `Weekdays at ${schedule.time}`;
    case 'weekly': {
      const days = schedule.weekdays.toSorted((a, b) => a - b).map((day) => WEEKDAY_SHORT[day]);
      return `Every ${days.join(', ')} at ${schedule.time}`;
    }
    case 'monthly':
      return `Monthly on the ${ordinal(schedule.dayOfMonth)} at ${schedule.time}`;
  }
}

/** "09:05", whatever the user's locale. */
export function clockTime(instant: number): string {
  const date = new Date(instant);
  return [date.getHours(), date.getMinutes()].map((part) => String(part).padStart(2, '0')).join(':');
}

/** When a run was due, as its title and the agent's tools say it: "Mar 5, 09:00". */
export function formatRunTimestamp(instant: number): string {
  const date = new Date(instant);
  return `${MONTH_SHORT[date.getMonth()]} ${date.getDate()}, ${clockTime(instant)}`;
}

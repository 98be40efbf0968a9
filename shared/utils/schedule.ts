// Calculates when a schedule fires next, and describes schedules. Instants are epoch milliseconds. Clock times are in
// the machine's current time zone, including daylight saving time.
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

/** `month` starts at 0 for January. */
export const daysInMonth = (year: number, month: number): number => new Date(year, month + 1, 0).getDate();

/** The first instant after `after` at which the schedule fires, or null if it never fires automatically. */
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

/** Looks for the minute on the local clock, because the offset of some time zones includes half an hour. */
function nextHourly(minute: number, after: number): number {
  let instant = (Math.floor(after / MINUTE_MS) + 1) * MINUTE_MS;
  while (new Date(instant).getMinutes() !== minute) instant += MINUTE_MS;
  return instant;
}

function nextTimed({ time }: TimedSchedule, after: number, isOn: DayTest): number | null {
  const [hour = 0, minute = 0] = time.split(':').map(Number);
  const start = new Date(after);
  // A monthly schedule fires after 31 days at the latest.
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

/**
 * If the clock shows a time twice on that day, the first one counts. If the clock skips the time, the first minute
 * after the gap counts.
 */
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

/** Whether both schedules fire at the same times. */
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

/** Formats the time as "09:05", independent of the user's locale. */
export function clockTime(instant: number): string {
  const date = new Date(instant);
  return [date.getHours(), date.getMinutes()].map((part) => String(part).padStart(2, '0')).join(':');
}

/** Formats the time of a run for its title and for the agent's tools: "Mar 5, 09:00". */
export function formatRunTimestamp(instant: number): string {
  const date = new Date(instant);
  return `${MONTH_SHORT[date.getMonth()]} ${date.getDate()}, ${clockTime(instant)}`;
}

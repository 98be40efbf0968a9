// The order in which the user sees sessions. The main process uses it to find the tab next to another one.
import type { SessionMeta } from '../types/session';

type Dated = Pick<SessionMeta, 'createdAt' | 'lastUserPromptAt' | 'pinned'>;

/** Converts a stored time, which is a number or a date string, to epoch milliseconds. */
export function parseTimestamp(value: string | number | null | undefined): number | undefined {
  const time = typeof value === 'string' ? Date.parse(value) : value;
  return typeof time === 'number' && Number.isFinite(time) ? time : undefined;
}

/** Newest first, by the user's last prompt, or by creation time if there is none. */
export const sortSessionsByRecency = <T extends Dated>(sessions: readonly T[]): T[] =>
  sessions
    .map((session) => ({
      session,
      time: parseTimestamp(session.lastUserPromptAt) ?? parseTimestamp(session.createdAt) ?? 0,
    }))
    .sort((a, b) => b.time - a.time)
    .map(({ session }) => session);

/** The order of the open tabs. */
export function sortSessionsPinnedFirst<T extends Dated>(sessions: readonly T[]): T[] {
  const sorted = sortSessionsByRecency(sessions);
  return [...sorted.filter(({ pinned }) => pinned), ...sorted.filter(({ pinned }) => !pinned)];
}

// The order in which people see their sessions. The main process needs it to tell which tab stands beside another.
import type { SessionMeta } from '../types/session';

type Dated = Pick<SessionMeta, 'createdAt' | 'lastUserPromptAt' | 'pinned'>;

/** Epoch milliseconds of a stored time, which is a number or a date's text. */
export function parseTimestamp(value: string | number | null | undefined): number | undefined {
  const time = typeof value === 'string' ? Date.parse(value) : value;
  return typeof time === 'number' && Number.isFinite(time) ? time : undefined;
}

/** Newest first, by the user's last prompt; a session without one counts from its creation. */
export const sortSessionsByRecency = <T extends Dated>(sessions: readonly T[]): T[] =>
  sessions
    .map((session) => ({
      session,
      time: parseTimestamp(session.lastUserPromptAt) ?? parseTimestamp(session.createdAt) ?? 0,
    }))
    .sort((a, b) => b.time - a.time)
    .map(({ session }) => session);

/** As the rail of open tabs shows them. */
export function sortSessionsPinnedFirst<T extends Dated>(sessions: readonly T[]): T[] {
  const sorted = sortSessionsByRecency(sessions);
  return [...sorted.filter(({ pinned }) => pinned), ...sorted.filter(({ pinned }) => !pinned)];
}

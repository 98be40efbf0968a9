// How lists of sessions are chosen and ordered, wherever they show.
import type { SessionMetaView } from '@/bridge/events';
import type { ActiveProjectView } from './sessionUiStore';

/** Returned wherever a list is empty, so that it stays the same object. */
export const EMPTY_SESSIONS: readonly SessionMetaView[] = Object.freeze([]);

export const filterSessionsByProject = (sessions: readonly SessionMetaView[], view: ActiveProjectView): readonly SessionMetaView[] =>
  view.view === 'all' ? sessions : sessions.filter(({ projectId }) => projectId === view.projectId);

/** Epoch milliseconds of a stored time, which is a number or a date's text. */
export function parseTimestamp(value: string | number | null | undefined): number | undefined {
  const time = typeof value === 'string' ? Date.parse(value) : value;
  return typeof time === 'number' && Number.isFinite(time) ? time : undefined;
}

/** Newest first, by the user's last prompt; a session without one counts from its creation. */
export const sortSessionsByRecency = (sessions: readonly SessionMetaView[]): SessionMetaView[] =>
  sessions
    .map((session) => ({ session, time: parseTimestamp(session.lastUserPromptAt) ?? parseTimestamp(session.createdAt) ?? 0 }))
    .sort((a, b) => b.time - a.time)
    .map(({ session }) => session);

export function sortSessionsPinnedFirst(sessions: readonly SessionMetaView[]): SessionMetaView[] {
  const sorted = sortSessionsByRecency(sessions);
  return [...sorted.filter(({ pinned }) => pinned), ...sorted.filter(({ pinned }) => !pinned)];
}

export const isScheduledRun = ({ scheduledRun }: Pick<SessionMetaView, 'scheduledRun'>): boolean => scheduledRun !== undefined;

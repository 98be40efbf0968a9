// How lists of sessions are chosen and ordered, wherever they show.
import type { SessionMetaView } from '@/bridge/events';
import type { ActiveProjectView } from './sessionUiStore';

/** Returned wherever a list is empty, so that it stays the same object. */
export const EMPTY_SESSIONS: readonly SessionMetaView[] = Object.freeze([]);

export const filterSessionsByProject = (
  sessions: readonly SessionMetaView[],
  view: ActiveProjectView,
): readonly SessionMetaView[] =>
  view.view === 'all' ? sessions : sessions.filter(({ projectId }) => projectId === view.projectId);

export const isScheduledRun = ({ scheduledRun }: Pick<SessionMetaView, 'scheduledRun'>): boolean =>
  scheduledRun !== undefined;

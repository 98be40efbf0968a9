// How lists of sessions are chosen, wherever they show.
import { useShallow } from 'zustand/react/shallow';
import type { SessionMetaView } from '@/bridge/events';
import type { SessionScope } from '@/shared/types/session';
import { useSessionDataStore } from './sessionDataStore';
import type { ActiveProjectView } from './sessionUiStore';

/** Returned wherever a list is empty, so that it stays the same object. */
export const EMPTY_SESSIONS: readonly SessionMetaView[] = Object.freeze([]);

export const filterSessionsByProject = (
  sessions: readonly SessionMetaView[],
  view: ActiveProjectView,
): readonly SessionMetaView[] =>
  view.view === 'all' ? sessions : sessions.filter(({ projectId }) => projectId === view.projectId);

/** The stored sessions of a mode. None until all are known, so that no list shows a part of them. */
export const useModeSessions = (mode: SessionScope): readonly SessionMetaView[] =>
  useSessionDataStore(
    useShallow(({ sessions, isListed }) =>
      isListed ? sessions.filter(({ scope }) => scope === mode) : EMPTY_SESSIONS,
    ),
  );

export const isScheduledRun = ({ scheduledRun }: Pick<SessionMetaView, 'scheduledRun'>): boolean =>
  scheduledRun !== undefined;

// How lists of sessions are chosen, wherever they show.
import { useShallow } from 'zustand/react/shallow';
import type { SessionScope, SessionMeta } from '@/shared/types/session';
import { useSessionDataStore } from './sessionDataStore';
import type { ActiveProjectView } from './sessionUiStore';

/** Returned wherever a list is empty, so that it stays the same object. */
export const EMPTY_SESSIONS: readonly SessionMeta[] = Object.freeze([]);

export const filterSessionsByProject = (
  sessions: readonly SessionMeta[],
  view: ActiveProjectView,
): readonly SessionMeta[] =>
  view.view === 'all' ? sessions : sessions.filter(({ projectId }) => projectId === view.projectId);

/** The stored sessions of a mode. None until all are known, so that no list shows a part of them. */
export const useModeSessions = (mode: SessionScope): readonly SessionMeta[] =>
  useSessionDataStore(
    useShallow(({ sessions, isListed }) =>
      isListed ? sessions.filter(({ scope }) => scope === mode) : EMPTY_SESSIONS,
    ),
  );

export const isScheduledRun = ({ scheduledRun }: Pick<SessionMeta, 'scheduledRun'>): boolean =>
  scheduledRun !== undefined;

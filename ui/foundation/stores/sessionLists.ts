// Selects and filters sessions for all the places that list them.
import { useShallow } from 'zustand/react/shallow';
import type { SessionScope, SessionMeta } from '@/shared/types/session';
import { useSessionDataStore } from './sessionDataStore';
import type { ActiveProjectView } from './sessionUiStore';

/** Returned for every empty list, so that it is always the same object. */
export const EMPTY_SESSIONS: readonly SessionMeta[] = Object.freeze([]);

export const filterSessionsByProject = (
  sessions: readonly SessionMeta[],
  view: ActiveProjectView,
): readonly SessionMeta[] =>
  view.view === 'all' ? sessions : sessions.filter(({ projectId }) => projectId === view.projectId);

/** The stored sessions of a mode. Empty until all of them are known, so that no list shows only a part. */
export const useModeSessions = (mode: SessionScope): readonly SessionMeta[] =>
  useSessionDataStore(
    useShallow(({ sessions, isListed }) =>
      isListed ? sessions.filter(({ scope }) => scope === mode) : EMPTY_SESSIONS,
    ),
  );

export const isScheduledRun = ({ scheduledRun }: Pick<SessionMeta, 'scheduledRun'>): boolean =>
  scheduledRun !== undefined;

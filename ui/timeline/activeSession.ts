// How every part of the timeline reads the session on screen.
import { useSessionStore } from '@/ui/foundation/session/modeSession';
import { activeSession } from '@/ui/foundation/session/sessionRecord';
import type { SessionViewState } from '@/ui/foundation/session/types';

/** A value of the session on screen. Like every store selector it runs at each change: it has to be cheap. */
export const useActiveSession = <T>(select: (session: SessionViewState | undefined) => T): T =>
  useSessionStore((state) => select(activeSession(state)));

/** The folder from which its paths are told: nothing may be looked for there, since it can be one of a remote workspace. */
export const useToldCwd = (): string | undefined =>
  useSessionStore(
    (state) => activeSession(state)?.cwd ?? state.tabs.find(({ id }) => id === state.activeSessionId)?.cwd,
  );

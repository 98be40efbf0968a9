// How every part of the timeline reads the session on screen.
import { useSessionStore } from '@/ui/foundation/session/modeSession';
import { activeSession } from '@/ui/foundation/session/sessionRecord';
import type { SessionViewState } from '@/ui/foundation/session/types';
import { useSessionEntry } from '@/ui/foundation/stores/sessionDataStore';

/** A value of the session on screen. Like every store selector it runs at each change: it has to be cheap. */
export const useActiveSession = <T>(select: (session: SessionViewState | undefined) => T): T =>
  useSessionStore((state) => select(activeSession(state)));

/** The folder from which its paths are told: nothing may be looked for there, since it can be one of a remote workspace. */
export function useToldCwd(): string | undefined {
  const entry = useSessionEntry(useSessionStore((state) => state.activeSessionId));
  return useActiveSession((session) => session?.cwd) ?? entry?.cwd;
}

// Access to the session on screen, for every part of the timeline.
import { useSessionStore } from '@/ui/foundation/session/modeSession';
import { activeSession } from '@/ui/foundation/session/sessionRecord';
import type { SessionViewState } from '@/ui/foundation/session/types';
import { useSessionEntry } from '@/ui/foundation/stores/sessionDataStore';

/** Selects a value of the session on screen. The selector runs on every store change, so it has to be cheap. */
export const useActiveSession = <T>(select: (session: SessionViewState | undefined) => T): T =>
  useSessionStore((state) => select(activeSession(state)));

/** The folder that shown paths are relative to. Don't look for files there, since it may be in a remote workspace. */
export function useDisplayCwd(): string | undefined {
  const entry = useSessionEntry(useSessionStore((state) => state.activeSessionId));
  return useActiveSession((session) => session?.cwd) ?? entry?.cwd;
}

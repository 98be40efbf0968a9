// The session on screen, as every part of the timeline reads it.
import { useSessionStore } from '@/ui/foundation/session/modeSession';
import type { SessionStoreState, SessionViewState } from '@/ui/foundation/session/types';

type Session = SessionViewState | undefined;

export const activeSession = ({ sessions, activeSessionId }: SessionStoreState): Session =>
  activeSessionId ? sessions[activeSessionId] : undefined;

/** A value of the session on screen. Like every store selector it runs at each change: it has to be cheap. */
export const useActiveSession = <T>(select: (session: Session) => T): T =>
  useSessionStore((state) => select(activeSession(state)));

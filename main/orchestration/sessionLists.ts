// What the page's session lists and tab rails show: every session's meta, and the open tabs of one mode.
import type { Emit } from '@/bridge/events';
import type { SessionStore } from '@/main/sessions/sessionStore';
import { APP_MODES, type SessionMeta, type SessionScope } from '@/shared/types/session';
import type { SessionManager } from './sessionManager';

export interface TabServices {
  emit: Emit;
  sessionManager: SessionManager;
  messageSender: { readonly streamingSessionIds: string[] };
}

export interface SessionListServices extends TabServices {
  sessionStore: Pick<SessionStore, 'listMeta' | 'on'>;
}

/** The whole list is some hundred bytes for each session, so a long one may not follow every change at once. */
const PAUSE_PER_SESSION_MS = 0.05;

export function emitTabState({ emit, sessionManager, messageSender }: TabServices, scope: SessionScope): void {
  const tabs = sessionManager.tabsForScope(scope).flatMap((id) => sessionManager.findSessionMeta(id) ?? []);
  emit({
    type: 'tabState',
    scope,
    tabs,
    activeSessionId: sessionManager.activeSessionIdForScope(scope) ?? null,
    streamingSessionIds: messageSender.streamingSessionIds,
  });
}

/** Whichever mode is on screen: what changes may belong to another, whose view keeps what it was told last. */
export function emitTabStates(services: TabServices): void {
  for (const scope of APP_MODES) emitTabState(services, scope);
}

export function emitSessionMetas({ emit, sessionStore }: SessionListServices): SessionMeta[] {
  const sessions = sessionStore.listMeta();
  emit({ type: 'sessionMetasChanged', sessions });
  return sessions;
}

/** Answers changes with the lists as they are when they leave: of several that wait only the newest is sent. */
export function subscribeToSessionMetaChanges(services: SessionListServices): void {
  let isWaiting = false;
  let nextAt = 0;
  const push = () => {
    isWaiting = false;
    const { length } = emitSessionMetas(services);
    emitTabStates(services);
    nextAt = performance.now() + length * PAUSE_PER_SESSION_MS;
  };
  services.sessionStore.on('sessionMetaChanged', () => {
    if (isWaiting) return;
    isWaiting = true;
    const pause = nextAt - performance.now();
    if (pause > 0) setTimeout(push, pause);
    else setImmediate(push);
  });
}

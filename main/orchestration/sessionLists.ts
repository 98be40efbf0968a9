// Sends what the page's session lists and tab bars show: the metadata of every session, and the open tabs of a mode.
import type { Emit } from '@/bridge/events';
import type { SessionStore } from '@/main/sessions/sessionStore';
import { APP_MODES, type SessionMeta, type SessionScope } from '@/shared/types/session';
import type { SessionManager } from './sessionManager';

export interface TabServices {
  emit: Emit;
  sessionManager: SessionManager;
  sessionStore: Pick<SessionStore, 'findMetaSync'>;
  messageSender: { readonly streamingSessionIds: string[] };
}

export interface SessionListServices extends TabServices {
  sessionStore: Pick<SessionStore, 'findMetaSync' | 'listMeta' | 'on'>;
}

/** The list contains a few hundred bytes for each session, so a long list is sent less often. */
const PAUSE_PER_SESSION_MS = 0.05;

export function emitTabState(services: TabServices, scope: SessionScope): void {
  const { emit, sessionManager, sessionStore, messageSender } = services;
  const tabs = sessionManager.tabsForScope(scope).flatMap((id) => sessionStore.findMetaSync(id) ?? []);
  emit({
    type: 'tabState',
    scope,
    tabs,
    activeSessionId: sessionManager.activeSessionIdForScope(scope) ?? null,
    streamingSessionIds: messageSender.streamingSessionIds,
  });
}

/**
 * Sends the tabs of all modes, because a change may concern a mode that isn't on the screen and that would otherwise
 * stay outdated.
 */
export function emitTabStates(services: TabServices): void {
  for (const scope of APP_MODES) emitTabState(services, scope);
}

export function emitSessionMetas({ emit, sessionStore }: SessionListServices): SessionMeta[] {
  const sessions = sessionStore.listMeta();
  emit({ type: 'sessionMetasChanged', sessions });
  return sessions;
}

/**
 * Sends the lists after changes. Changes that follow each other quickly are combined, so that only the latest lists are
 * sent.
 */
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

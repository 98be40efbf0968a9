// How components access the session store of the current mode, and how a read-only timeline shows a session that isn't
// in any store.
import {
  createContext,
  useCallback,
  useContext,
  useLayoutEffect,
  useState,
  useSyncExternalStore,
  type ReactNode,
} from 'react';
import { createStore, useStore } from 'zustand';
import type { SessionScope } from '@/shared/types/session';
import { rowSubscriptions } from './rowSubscriptions';
import { activeSession } from './sessionRecord';
import { useChatStore, useCodeSessionStore, useDesignSessionStore, type ModeSessionStore } from './sessionStore';
import type { RowCollection, RowOf, SessionStoreState, SessionViewState } from './types';

export interface ModeSession {
  store: ModeSessionStore;
  scope: SessionScope;
}

export const ModeSessionContext = createContext<ModeSession | null>(null);

interface ProviderProps {
  children: ReactNode;
}

export const ModeSessionProvider = ({ value, children }: ProviderProps & { value: ModeSession }) => (
  <ModeSessionContext value={value}>{children}</ModeSessionContext>
);

const CHAT: ModeSession = { store: useChatStore, scope: 'chat' };
const DESIGN: ModeSession = { store: useDesignSessionStore, scope: 'design' };
const CODE: ModeSession = { store: useCodeSessionStore, scope: 'code' };

export const ChatModeSessionProvider = ({ children }: ProviderProps) => (
  <ModeSessionProvider value={CHAT}>{children}</ModeSessionProvider>
);
export const DesignModeSessionProvider = ({ children }: ProviderProps) => (
  <ModeSessionProvider value={DESIGN}>{children}</ModeSessionProvider>
);
export const CodeModeSessionProvider = ({ children }: ProviderProps) => (
  <ModeSessionProvider value={CODE}>{children}</ModeSessionProvider>
);

function useModeSession(hook: string): ModeSession {
  const mode = useContext(ModeSessionContext);
  if (!mode) throw new Error(`${hook} must be used inside a <ModeSessionProvider>`);
  return mode;
}

/** The store itself, for reading its current state and calling its actions outside rendering. */
export const useSessionStoreRef = (): ModeSessionStore => useModeSession('useSessionStore').store;
export const useSessionScope = (): SessionScope => useModeSession('useSessionScope').scope;

/** The mode's store as a read-only timeline sees it, with the shown session as the active one. */
type ShownSessionStore = Pick<ModeSessionStore, 'getState' | 'getInitialState' | 'subscribe' | 'subscribeToRow'>;

const ShownSessionContext = createContext<ShownSessionStore | null>(null);

const showing = (state: SessionStoreState, session: SessionViewState): SessionStoreState => ({
  ...state,
  activeSessionId: session.sessionId,
  sessions: { ...state.sessions, [session.sessionId]: session },
});

/**
 * Makes the given session the active one for everything inside, but read-only. The session is passed through a store,
 * so that in a long conversation only the changed rows render again.
 */
export function TimelineSessionProvider({ session, children }: ProviderProps & { session: SessionViewState }) {
  const store = useSessionStoreRef();
  const [shown] = useState(() => {
    const view = createStore(() => showing(store.getState(), session));
    return Object.assign(view, { subscribeToRow: rowSubscriptions(view) });
  });
  useLayoutEffect(() => {
    const show = () => shown.setState(showing(store.getState(), session));
    show();
    return store.subscribe(show);
  }, [store, shown, session]);
  return <ShownSessionContext value={shown}>{children}</ShownSessionContext>;
}

export const useTimelineSessionReadOnly = (): boolean => useContext(ShownSessionContext) !== null;

/** For reading what is on screen without rendering again when it changes. */
export function useShownSessionStore(): ShownSessionStore {
  const store = useSessionStoreRef();
  return useContext(ShownSessionContext) ?? store;
}

/**
 * Selects a value from the current mode's store. The selector runs on every change of the store, so it must be cheap
 * and return the same object as long as nothing has changed. A component that renders one row of a conversation uses
 * `useSessionRow` instead.
 */
export function useSessionStore<T>(selector: (state: SessionStoreState) => T): T {
  return useStore(useShownSessionStore(), selector);
}

/**
 * One message, thought, tool call, artifact or subagent of the session on screen. The component renders again only when
 * this record changes, however long the conversation is.
 */
export function useSessionRow<C extends RowCollection>(collection: C, id: string): RowOf<C> | undefined {
  const store = useShownSessionStore();
  const subscribe = useCallback(
    (listener: () => void) => store.subscribeToRow(collection, id, listener),
    [store, collection, id],
  );
  return useSyncExternalStore(
    subscribe,
    () => activeSession(store.getState())?.[collection].get(id) as RowOf<C> | undefined,
  );
}

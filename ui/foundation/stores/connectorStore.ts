// What the main process tells of the connectors' sign-ins and sign-outs, and what the user has it do with a connector.
// All but a failed sign-out is gone with the connector. The file that holds the connected ones is `harnessMcpStore`'s.
import { create } from 'zustand';
import type { MainEventOf } from '@/bridge/events';
import type { ConnectorAuthState, ConnectorCatalogView, ConnectorForgetState } from '@/shared/mcp/connectors';
import { connectorServerId } from '@/shared/mcp/servers';
import { errorMessage } from '../errorMessage';
import { ipc } from '../ipc';
import { serverIn, useHarnessMcpStore } from './harnessMcpStore';

type ById<T> = Readonly<Record<string, T | undefined>>;

interface ConnectorStoreState {
  authStates: ById<ConnectorAuthState>;
  /** Sign-outs that failed. */
  forgetStates: ById<ConnectorForgetState & { retrying?: boolean }>;
  /** The connector that is being taken out of the configuration. */
  disconnecting: string | null;
  /** What went wrong last. It concerns no other connector. */
  failure: { connectorId: string; error: string } | null;
}

/** None of them rejects. */
interface ConnectorActions {
  connectConnector(id: string): Promise<void>;
  disconnectConnector(entry: Pick<ConnectorCatalogView, 'id' | 'serverId'>): Promise<void>;
  /** Both answer when the attempt has begun; events tell of its end. */
  retryConnectorAuth(id: string): Promise<void>;
  retryConnectorForget(id: string): Promise<void>;
  applyAuthState(event: MainEventOf<'connectorAuthStateChanged'>): void;
  applyForgetState(event: MainEventOf<'connectorForgetStateChanged'>): void;
  clearFailure(): void;
}

export const INITIAL_CONNECTOR_STATE: ConnectorStoreState = {
  authStates: {},
  forgetStates: {},
  disconnecting: null,
  failure: null,
};

export const useConnectorStore = create<ConnectorStoreState & ConnectorActions>()((set, get) => {
  const fail = (connectorId: string, error: string | undefined) =>
    set({ failure: error === undefined ? null : { connectorId, error } });

  const setRetrying = (id: string, retrying: boolean) =>
    set(({ forgetStates }) => {
      const state = forgetStates[id];
      return state ? { forgetStates: { ...forgetStates, [id]: { ...state, retrying } } } : {};
    });

  return {
    ...INITIAL_CONNECTOR_STATE,

    async connectConnector(id) {
      set({ failure: null });
      fail(id, await useHarnessMcpStore.getState().followConnectorOperation(ipc.connectConnector(id)));
    },

    async disconnectConnector(entry) {
      const { id } = entry;
      set({ failure: null, disconnecting: id });
      fail(id, await useHarnessMcpStore.getState().followConnectorOperation(ipc.disconnectConnector(id)));
      const { view } = useHarnessMcpStore.getState();
      const isGone = view && !serverIn(view, connectorServerId(entry));
      set(({ authStates }) => ({
        disconnecting: null,
        ...(isGone && { authStates: { ...authStates, [id]: undefined } }),
      }));
    },

    async retryConnectorAuth(id) {
      set({ failure: null });
      await ipc.runConnectorAuth(id).catch((thrown: unknown) => fail(id, errorMessage(thrown)));
    },

    async retryConnectorForget(id) {
      set({ failure: null });
      setRetrying(id, true);
      await ipc.retryConnectorForget(id).catch((thrown: unknown) => {
        fail(id, errorMessage(thrown));
        setRetrying(id, false);
      });
    },

    applyAuthState: ({ connectorId, status, error }) =>
      set({ authStates: { ...get().authStates, [connectorId]: { status, error } } }),

    applyForgetState: ({ connectorId, status, error }) =>
      set({
        forgetStates: { ...get().forgetStates, [connectorId]: status === 'failed' ? { status, error } : undefined },
      }),

    clearFailure: () => set({ failure: null }),
  };
});

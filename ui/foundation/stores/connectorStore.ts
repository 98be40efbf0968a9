// Sign-ins and sign-outs of connectors, as the main process reports them, and the user's changes to connectors. Whether
// a connector is connected depends on the MCP file (`harnessMcpStore`).
import { create } from 'zustand';
import type { MainEventOf } from '@/bridge/events';
import type {
  ConnectorAuthState,
  ConnectorCatalogView,
  ConnectorForgetState,
  ConnectorOperationResult,
} from '@/shared/mcp/connectors';
import { connectorServerId } from '@/shared/mcp/servers';
import { errorMessage } from '../errorMessage';
import { ipc } from '../ipc';
import { restartFailedText, serverIn, useHarnessMcpStore } from './harnessMcpStore';

type ById<T> = Readonly<Record<string, T | undefined>>;

interface ConnectorFailure {
  connectorId: string;
  error: string;
  /** The change was saved, but has not reached the agent yet. */
  ofRestart?: boolean;
}

interface ConnectorStoreState {
  authStates: ById<ConnectorAuthState>;
  /** Sign-outs that failed. */
  forgetStates: ById<ConnectorForgetState & { retrying?: boolean }>;
  /** The connector that is being removed from the configuration. */
  disconnecting: string | null;
  /** The latest failure, which concerns only the connector that it names. */
  failure: ConnectorFailure | null;
}

/** None of these rejects. */
interface ConnectorActions {
  connectConnector(id: string): Promise<void>;
  disconnectConnector(entry: Pick<ConnectorCatalogView, 'id' | 'serverId'>): Promise<void>;
  /** Both resolve when the attempt has started. Events report its result. */
  retryConnectorAuth(id: string): Promise<void>;
  retryConnectorForget(id: string): Promise<void>;
  applyAuthState(event: MainEventOf<'connectorAuthStateChanged'>): void;
  applyForgetState(event: MainEventOf<'connectorForgetStateChanged'>): void;
  noteRestart(): void;
}

export const INITIAL_CONNECTOR_STATE: ConnectorStoreState = {
  authStates: {},
  forgetStates: {},
  disconnecting: null,
  failure: null,
};

function failureOf(connectorId: string, result: ConnectorOperationResult): ConnectorFailure | null {
  if (result.status === 'error') return { connectorId, error: result.error };
  if (result.status === 'conflict') return { connectorId, error: 'Configuration changed on disk. Try again.' };
  const { reload } = result;
  return reload.status === 'failed' ? { connectorId, error: restartFailedText(reload.error), ofRestart: true } : null;
}

export const useConnectorStore = create<ConnectorStoreState & ConnectorActions>()((set, get) => {
  async function changeFile(id: string, operation: Promise<ConnectorOperationResult>): Promise<void> {
    set({ failure: null });
    const failure = failureOf(id, await useHarnessMcpStore.getState().followConnectorOperation(operation));
    // If the file can't be read, the screen already says so until it can.
    if (failure && !useHarnessMcpStore.getState().view?.error) set({ failure });
  }

  const fail = (connectorId: string, thrown: unknown) => set({ failure: { connectorId, error: errorMessage(thrown) } });

  const setRetrying = (id: string, retrying: boolean) =>
    set(({ forgetStates }) => {
      const state = forgetStates[id];
      return state ? { forgetStates: { ...forgetStates, [id]: { ...state, retrying } } } : {};
    });

  return {
    ...INITIAL_CONNECTOR_STATE,

    connectConnector: (id) => changeFile(id, ipc.connectConnector(id)),

    async disconnectConnector(entry) {
      const { id } = entry;
      set({ disconnecting: id });
      await changeFile(id, ipc.disconnectConnector(id));
      const { view } = useHarnessMcpStore.getState();
      const isGone = view && !view.error && !serverIn(view, connectorServerId(entry));
      set(({ authStates }) => ({
        disconnecting: null,
        ...(isGone && { authStates: { ...authStates, [id]: undefined } }),
      }));
    },

    async retryConnectorAuth(id) {
      set({ failure: null });
      await ipc.runConnectorAuth(id).catch((thrown: unknown) => fail(id, thrown));
    },

    async retryConnectorForget(id) {
      set({ failure: null });
      setRetrying(id, true);
      await ipc.retryConnectorForget(id).catch((thrown: unknown) => {
        fail(id, thrown);
        setRetrying(id, false);
      });
    },

    applyAuthState: ({ connectorId, status, error }) =>
      set({ authStates: { ...get().authStates, [connectorId]: { status, error } } }),

    applyForgetState: ({ connectorId, status, error }) =>
      set({
        forgetStates: { ...get().forgetStates, [connectorId]: status === 'failed' ? { status, error } : undefined },
      }),

    noteRestart: () => set(({ failure }) => (failure?.ofRestart ? { failure: null } : {})),
  };
});

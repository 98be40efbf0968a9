// Connects and disconnects the organization's connectors. Connecting takes as long as the user needs in the browser,
// possibly minutes. This is a store, so that the user still sees the progress after looking at something else.
import { create } from 'zustand';
import { errorMessage } from '@/ui/foundation/errorMessage';
import { ipc } from '@/ui/foundation/ipc';
import type { OrgConnectorActionKind } from './orgConnectorView';
import { reloadOrgConnectors } from './useOrgConnectors';

interface OrgConnectorActionState {
  /** The running actions, by connector id. */
  pending: ReadonlyMap<string, OrgConnectorActionKind>;
  /** The latest error. */
  error?: { connectorId: string; kind: OrgConnectorActionKind; message: string };
}

/** These functions never reject. */
interface OrgConnectorActions {
  connect(id: string): Promise<void>;
  disconnect(id: string): Promise<void>;
  dismissError(): void;
}

export const useOrgConnectorActions = create<OrgConnectorActionState & OrgConnectorActions>()((set) => {
  async function run(connectorId: string, kind: OrgConnectorActionKind): Promise<void> {
    const fail = (message: string) => set({ error: { connectorId, kind, message } });
    set(({ pending }) => ({ error: undefined, pending: new Map(pending).set(connectorId, kind) }));
    try {
      const result = await (kind === 'connect' ? ipc.connectOrgConnector : ipc.disconnectOrgConnector)(connectorId);
      if (result.status === 'error') fail(result.message);
    } catch (thrown) {
      fail(errorMessage(thrown));
    }
    set(({ pending }) => ({ pending: new Map([...pending].filter(([id]) => id !== connectorId)) }));
    reloadOrgConnectors();
  }

  return {
    pending: new Map(),
    connect: (id) => run(id, 'connect'),
    disconnect: (id) => run(id, 'disconnect'),
    dismissError: () => set({ error: undefined }),
  };
});

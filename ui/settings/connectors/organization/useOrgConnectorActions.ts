// Connecting and disconnecting the organization's connectors. A connect lasts as long as the user needs in the browser,
// which can be minutes: whoever looks at something else meanwhile finds it still running.
import { create } from 'zustand';
import { errorMessage } from '@/ui/foundation/errorMessage';
import { ipc } from '@/ui/foundation/ipc';
import type { OrgConnectorActionKind } from './orgConnectorView';
import { reloadOrgConnectors } from './useOrgConnectors';

interface OrgConnectorActionState {
  /** What is being done, by the connector's id. */
  pending: ReadonlyMap<string, OrgConnectorActionKind>;
  /** What went wrong last. */
  error?: { connectorId: string; kind: OrgConnectorActionKind; message: string };
}

/** None of them rejects. */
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

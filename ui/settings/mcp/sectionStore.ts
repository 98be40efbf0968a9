// Whether the server form is open, and for which server. A store, because the section's header opens it too.
import { create } from 'zustand';
import type { HarnessMcpServerView } from '@/shared/mcp/config';

interface McpSectionState {
  formOpen: boolean;
  /** Null for a new server. */
  editingServer: HarnessMcpServerView | null;
}

export const useMcpSectionStore = create<McpSectionState>()(() => ({ formOpen: false, editingServer: null }));

export const requestAddServerForm = (): void => useMcpSectionStore.setState({ formOpen: true, editingServer: null });

export const openEditForm = (server: HarnessMcpServerView): void =>
  useMcpSectionStore.setState({ formOpen: true, editingServer: server });

export const closeForm = (): void => useMcpSectionStore.setState({ formOpen: false, editingServer: null });

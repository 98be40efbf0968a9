// Whether the settings are open, and which section and connector they show. After closing, the settings reopen in the
// same place.
import { create } from 'zustand';

export type SettingsSection =
  | 'general'
  | 'chat'
  | 'code'
  | 'remote-workspaces'
  | 'account'
  | 'notifications'
  | 'updates'
  | 'skills'
  | 'connectors'
  | 'mcp';

interface SettingsState {
  open: boolean;
  section: SettingsSection;
  /** The connector's id in the catalog. Null shows the list of connectors. */
  selectedConnectorId: string | null;
  openSettings(section?: SettingsSection): void;
  closeSettings(): void;
  setSection(section: SettingsSection): void;
  selectConnector(id: string | null): void;
  reset(): void;
}

export const useSettingsStore = create<SettingsState>()((set) => ({
  open: false,
  section: 'general',
  selectedConnectorId: null,
  openSettings: (section) => set(section ? { open: true, section } : { open: true }),
  closeSettings: () => set({ open: false }),
  setSection: (section) => set(section === 'connectors' ? { section } : { section, selectedConnectorId: null }),
  selectConnector: (selectedConnectorId) => set({ selectedConnectorId }),
  reset: () => set({ open: false, section: 'general', selectedConnectorId: null }),
}));

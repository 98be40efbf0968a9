// Whether the settings are open, and at which section. The section stays for the next opening.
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
  openSettings(section?: SettingsSection): void;
  closeSettings(): void;
  setSection(section: SettingsSection): void;
  reset(): void;
}

export const useSettingsStore = create<SettingsState>()((set) => ({
  open: false,
  section: 'general',
  openSettings: (section) => set(section ? { open: true, section } : { open: true }),
  closeSettings: () => set({ open: false }),
  setSection: (section) => set({ section }),
  reset: () => set({ open: false, section: 'general' }),
}));

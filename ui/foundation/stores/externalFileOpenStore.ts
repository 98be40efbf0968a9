// A path that the window can't show itself. A dialog asks the user what the operating system should do with it.
import { create } from 'zustand';
import { changesOf } from './storeUpdates';

interface ExternalFileOpenState {
  /** The dialog is open while this is set. */
  pendingPath: string | null;
  /** A folder can only be revealed. A file can also be opened. */
  pendingKind: 'file' | 'dir';
  /** Receives the focus when the dialog closes. */
  focusTarget: HTMLElement | null;
  request(path: string, focusTarget?: HTMLElement | null, kind?: 'file' | 'dir'): void;
  consumeFocusTarget(): void;
  clear(): void;
}

export const useExternalFileOpenStore = create<ExternalFileOpenState>()((set) => ({
  pendingPath: null,
  pendingKind: 'file',
  focusTarget: null,
  request(path, focusTarget = null, kind = 'file') {
    if (path) set({ pendingPath: path, focusTarget, pendingKind: kind });
  },
  consumeFocusTarget: () => set((state) => changesOf(state, { focusTarget: null })),
  clear: () => set((state) => changesOf(state, { pendingPath: null })),
}));

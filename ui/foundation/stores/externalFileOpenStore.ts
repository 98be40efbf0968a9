// A path that the window itself cannot show: the user is asked what the operating system is to do with it.
import { create } from 'zustand';
import { changesOf } from './storeUpdates';

interface ExternalFileOpenState {
  /** The question shows while there is one. */
  pendingPath: string | null;
  /** A folder can only be shown, a file opened too. */
  pendingKind: 'file' | 'dir';
  /** Gets the focus back when the question is answered. */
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

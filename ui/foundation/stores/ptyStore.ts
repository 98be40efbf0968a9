// Terminals whose program has ended by itself, by terminal key (shared/utils/ptyKeys.ts).
import { create } from 'zustand';
import type { MainEvent } from '@/bridge/events';
import { changesOf, withoutKeys } from './storeUpdates';

interface PtyState {
  sessions: Readonly<Record<string, { exited: true; exitCode?: number }>>;
  applyEvent(event: MainEvent): void;
  /** Call this when the terminal is started again. */
  clear(ptyKey: string): void;
}

export const usePtyStore = create<PtyState>()((set) => ({
  sessions: {},
  applyEvent(event) {
    if (event.type !== 'ptyExit') return;
    const { ptyKey, exitCode } = event;
    const ended = { exited: true as const, ...(exitCode !== undefined && { exitCode }) };
    set(({ sessions }) => ({ sessions: { ...sessions, [ptyKey]: ended } }));
  },
  clear: (ptyKey) => set((state) => changesOf(state, { sessions: withoutKeys(state.sessions, [ptyKey]) })),
}));

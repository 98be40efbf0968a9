// The terminals whose program has ended by itself, by key (shared/utils/ptyKeys.ts).
import { create } from 'zustand';
import type { MainEvent } from '@/bridge/events';
import { changesOf, withoutKeys } from './storeUpdates';

interface PtyState {
  sessions: Readonly<Record<string, { exited: true; exitCode?: number }>>;
  applyEvent(event: MainEvent): void;
  /** The terminal starts again. */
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

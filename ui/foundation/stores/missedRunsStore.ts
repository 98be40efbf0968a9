// Missed runs of scheduled tasks, which are listed until the user runs or skips them.
import { create } from 'zustand';
import type { MainEvent } from '@/bridge/events';
import type { MissedRunEntry } from '@/shared/types/scheduledTask';
import { ipc } from '../ipc';

interface MissedRunsState {
  entries: readonly MissedRunEntry[];
  /** Whether a list has arrived at least once. */
  loaded: boolean;
  /** Counts reads and pushed lists. A reply is used only if nothing newer has started or arrived. */
  generation: number;

  loadEntries(): Promise<void>;
  applyEvent(event: MainEvent): void;
}

export const useMissedRunsStore = create<MissedRunsState>()((set, get) => ({
  entries: [],
  loaded: false,
  generation: 0,

  async loadEntries() {
    const generation = get().generation + 1;
    set({ generation });
    const entries = await ipc.listMissedRuns();
    if (get().generation === generation) set({ entries, loaded: true });
  },
  applyEvent(event) {
    if (event.type !== 'missedRunsChanged') return;
    set(({ generation }) => ({ entries: event.entries, loaded: true, generation: generation + 1 }));
  },
}));

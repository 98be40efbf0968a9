// Runs of scheduled tasks that nobody was there for, until the user runs or skips them.
import { create } from 'zustand';
import type { MainEvent } from '@/bridge/events';
import type { MissedRunEntry } from '@/shared/types/scheduledTask';
import { ipc } from '../ipc';

interface MissedRunsState {
  entries: readonly MissedRunEntry[];
  /** The list has come at least once. */
  loaded: boolean;
  /** Counts reads and pushed lists: a reply counts only while nothing newer has begun or come. */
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

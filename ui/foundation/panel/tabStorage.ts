// Writes tabs to the UI-state file, always all of a kind at once.
import type { UiState } from '@/shared/types/uiState';
import { ipc } from '../ipc';
import type { StoredTabsBySession } from './workTabs';

export type TabStorageKey = {
  [K in keyof UiState]: UiState[K] extends StoredTabsBySession ? K : never;
}[keyof UiState];

/**
 * Until `open` says that the stored tabs have been taken up, changes wait: written alone they would take the place of
 * those of every other session.
 */
export function tabStorage(key: TabStorageKey | undefined, read: () => StoredTabsBySession) {
  let isOpen = false;
  let isWaiting = false;
  const writeNow = async (): Promise<void> => {
    if (key) await ipc.setUiState(key, read());
  };
  const write = (): void => {
    isWaiting = !isOpen;
    // The next change writes everything again.
    if (isOpen) writeNow().catch(() => {});
  };
  return {
    write,
    writeNow,
    open(): void {
      isOpen = true;
      // After the caller has put together what was stored and what is new.
      if (isWaiting) queueMicrotask(write);
    },
  };
}

// Writes tabs to the UI-state file, always all of a kind at once.
import type { UiState } from '@/shared/types/uiState';
import { ipc } from '../ipc';
import type { StoredTabsBySession } from './workTabs';

export type TabStorageKey = {
  [K in keyof UiState]: UiState[K] extends StoredTabsBySession ? K : never;
}[keyof UiState];

/**
 * Writes wait until `open` says that the stored tabs have been taken up: alone, a new one would take the place of those
 * of every other session.
 */
export function tabStorage(key: TabStorageKey | undefined, read: () => StoredTabsBySession) {
  let open = () => {};
  const opened = new Promise<void>((resolve) => {
    open = resolve;
  });
  const writeNow = async (): Promise<void> => {
    if (!key) return;
    await opened;
    await ipc.setUiState(key, read());
  };
  return {
    writeNow,
    /** Best effort: the next change writes everything again. */
    write: (): void => void writeNow().catch(() => {}),
    open,
  };
}

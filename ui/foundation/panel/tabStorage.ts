// Writes tabs to the UI-state file. Each write replaces all tabs under its key.
import type { UiState } from '@/shared/types/uiState';
import { ipc } from '../ipc';
import type { StoredTabsBySession } from './workTabs';

export type TabStorageKey = {
  [K in keyof UiState]: UiState[K] extends StoredTabsBySession ? K : never;
}[keyof UiState];

/**
 * Writes wait until `open` is called, after the stored tabs have been loaded. Otherwise writing a single new tab would
 * replace those of every other session.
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
    /** Ignores failures, because the next change writes everything again. */
    write: (): void => void writeNow().catch(() => {}),
    open,
  };
}

// The setting for automatic downloads, which is saved immediately, and the version of the running application.
import { useEffect, useState } from 'react';
import { resolveUpdateSettings } from '@/shared/constants/preferences';
import { ipc } from '@/ui/foundation/ipc';
import { runUpdateOperation, useUpdateStore } from '@/ui/foundation/stores/updateStore';
import { saveConfig, useConfig } from '@/ui/foundation/useConfig';

/**
 * The updater reads the setting only when it finds an update. If it has already found one, start that download here,
 * because the updater would do so only after its next check.
 */
function downloadWaiting(): void {
  if (useUpdateStore.getState().state.status === 'available') void runUpdateOperation('downloadUpdate');
}

export function useUpdateSettings() {
  const { config } = useConfig();
  const settings = resolveUpdateSettings(config);
  const [appVersion, setAppVersion] = useState<string>();
  /** The new value while it is being saved. */
  const [chosen, setChosen] = useState<boolean>();

  useEffect(() => {
    ipc.getAppVersion().then(setAppVersion, () => {});
  }, []);

  async function setAutoDownload(autoDownload: boolean): Promise<void> {
    // Ignore the click instead of disabling the box, which would lose the keyboard focus.
    if (chosen !== undefined) return;
    setChosen(autoDownload);
    try {
      await saveConfig({ updates: { ...settings, autoDownload } });
      if (autoDownload) downloadWaiting();
    } catch {
      // The box returns to its previous value, which tells the user enough.
    }
    setChosen(undefined);
  }

  return { autoDownload: chosen ?? settings.autoDownload, setAutoDownload, appVersion, loaded: config !== undefined };
}

// Whether updates are downloaded by themselves, which is written at once, and the version that runs.
import { useEffect, useState } from 'react';
import { resolveUpdateSettings } from '@/shared/constants/preferences';
import { ipc } from '@/ui/foundation/ipc';
import { askUpdater, useUpdateStore } from '@/ui/foundation/stores/updateStore';
import { saveConfig, useConfig } from '@/ui/foundation/useConfig';

/** The updater asks the settings only when it finds an update. One that it has found already would wait for its next check. */
function downloadWaiting(): void {
  if (useUpdateStore.getState().state.status === 'available') void askUpdater('downloadUpdate');
}

export function useUpdateSettings() {
  const { config } = useConfig();
  const settings = resolveUpdateSettings(config);
  const [appVersion, setAppVersion] = useState<string>();
  /** While it is being written. */
  const [chosen, setChosen] = useState<boolean>();

  useEffect(() => {
    ipc.getAppVersion().then(setAppVersion, () => {});
  }, []);

  async function setAutoDownload(autoDownload: boolean): Promise<void> {
    // Not by disabling the box: it would lose the keyboard's focus.
    if (chosen !== undefined) return;
    setChosen(autoDownload);
    try {
      await saveConfig({ updates: { ...settings, autoDownload } });
      if (autoDownload) downloadWaiting();
    } catch {
      // That it is as before tells the user.
    }
    setChosen(undefined);
  }

  return { autoDownload: chosen ?? settings.autoDownload, setAutoDownload, appVersion, loaded: config !== undefined };
}

// Whether updates are downloaded by themselves, which is written at once, and the version that runs.
import { useEffect, useRef, useState } from 'react';
import { DEFAULT_UPDATE_SETTINGS, resolveUpdateSettings } from '@/shared/constants/preferences';
import { ipc } from '@/ui/foundation/ipc';
import { askUpdater, useUpdateStore } from '@/ui/foundation/stores/updateStore';

/** The updater asks the settings only when it finds an update. One that it has found already would wait for its next check. */
function downloadWaiting(): void {
  if (useUpdateStore.getState().state.status === 'available') void askUpdater('downloadUpdate');
}

export function useUpdateSettings() {
  const [settings, setSettings] = useState(DEFAULT_UPDATE_SETTINGS);
  const [appVersion, setAppVersion] = useState<string>();
  const [loaded, setLoaded] = useState(false);
  const saving = useRef(false);

  useEffect(() => {
    let gone = false;
    async function load() {
      const config = await ipc.getConfig();
      const version = await ipc.getAppVersion().catch(() => undefined);
      if (gone) return;
      setSettings(resolveUpdateSettings(config));
      setAppVersion(version);
      setLoaded(true);
    }
    load().catch((error: unknown) => console.error('[useUpdateSettings]', error));
    return () => {
      gone = true;
    };
  }, []);

  async function setAutoDownload(autoDownload: boolean): Promise<void> {
    // Not by disabling the box: it would lose the keyboard's focus.
    if (saving.current) return;
    saving.current = true;
    const updates = { ...settings, autoDownload };
    setSettings(updates);
    try {
      await ipc.updateConfig({ updates });
      if (autoDownload) downloadWaiting();
    } catch {
      // That it is as before tells the user.
      setSettings(settings);
    }
    saving.current = false;
  }

  return { autoDownload: settings.autoDownload, setAutoDownload, appVersion, loaded };
}

// The top bar's button for the settings, and their screen, which is loaded when it is first opened.
import { Settings } from 'lucide-react';
import { lazy, Suspense } from 'react';
import { IconButton } from '@/ui/foundation/kit/IconButton';
import { useFirstOpening } from '@/ui/foundation/kit/useFirstOpening';
import { useSettingsStore } from '@/ui/foundation/stores/settingsStore';

const SettingsView = lazy(() => import('@/ui/settings/SettingsView').then((all) => ({ default: all.SettingsView })));

export function SettingsEntry() {
  const { open, openSettings, closeSettings } = useSettingsStore();
  const mounted = useFirstOpening(open);
  return (
    <>
      <IconButton
        icon={<Settings />}
        label="Open settings"
        onClick={() => openSettings()}
        className="app-no-drag size-7 p-0"
      />
      <Suspense>
        {mounted && <SettingsView open={open} onOpenChange={(next) => (next ? openSettings() : closeSettings())} />}
      </Suspense>
    </>
  );
}

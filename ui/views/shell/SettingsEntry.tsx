// The top bar's button for the settings, and their screen, which is loaded when the pointer reaches the button.
import { Settings } from 'lucide-react';
import { lazy, Suspense } from 'react';
import { IconButton } from '@/ui/foundation/kit/IconButton';
import { useFirstOpening } from '@/ui/foundation/kit/useFirstOpening';
import { useSettingsStore } from '@/ui/foundation/stores/settingsStore';

const loadSettings = () => import('@/ui/settings/SettingsView');
const SettingsView = lazy(async () => ({ default: (await loadSettings()).SettingsView }));

export function SettingsEntry() {
  const { open, openSettings, closeSettings } = useSettingsStore();
  const mounted = useFirstOpening(open);
  return (
    <>
      <IconButton
        icon={<Settings />}
        label="Open settings"
        onClick={() => openSettings()}
        // If this fails, the click says so.
        onPointerEnter={() => void loadSettings().catch(() => {})}
        className="app-no-drag size-7 p-0"
      />
      <Suspense>
        {mounted && <SettingsView open={open} onOpenChange={(next) => (next ? openSettings() : closeSettings())} />}
      </Suspense>
    </>
  );
}

// The last step of the onboarding: notifications and appearance.
import { useEffect, useState } from 'react';
import { APP_NAME } from '@/shared/constants/app';
import {
  DEFAULT_NOTIFICATION_SETTINGS,
  type NotificationSettings,
  resolveNotificationSettings,
} from '@/shared/constants/preferences';
import { errorMessage, loggableError } from '@/ui/foundation/errorMessage';
import { ipc } from '@/ui/foundation/ipc';
import { Button } from '@/ui/foundation/kit/Button';
import { Checkbox } from '@/ui/foundation/kit/Checkbox';
import { AppearanceCards } from './AppearanceCards';

export function PreferencesStep({ onDone }: { onDone(): void }) {
  // Saving replaces all notification settings, so load the current ones first.
  const [notifications, setNotifications] = useState<NotificationSettings>();
  const [isSaving, setSaving] = useState(false);
  const [failure, setFailure] = useState<string>();

  useEffect(() => {
    ipc.getConfig().then(
      (config) => setNotifications(resolveNotificationSettings(config)),
      (error: unknown) => console.error('[onboarding]', loggableError(error)),
    );
  }, []);

  async function save() {
    setSaving(true);
    setFailure(undefined);
    try {
      await ipc.updateConfig({ notifications });
      onDone();
    } catch (error) {
      console.error('[onboarding]', loggableError(error));
      setFailure(errorMessage(error));
      setSaving(false);
    }
  }

  return (
    <div className="mt-8 flex w-full flex-col gap-6 low:mt-4 low:gap-4">
      <section>
        <h2 className="mb-2 font-medium">Notifications</h2>
        <label className="flex h-11 items-center justify-between gap-4 rounded-lg border bg-surface px-4">
          Enable all system notifications
          <Checkbox
            checked={(notifications ?? DEFAULT_NOTIFICATION_SETTINGS).enabled}
            onCheckedChange={(enabled) => setNotifications((current) => current && { ...current, enabled })}
            disabled={!notifications}
          />
        </label>
        <p className="mt-2 text-xs text-muted-foreground">More options later in settings.</p>
      </section>
      <section>
        <h2 className="mb-2 font-medium">Choose how {APP_NAME} looks on your device.</h2>
        <AppearanceCards />
      </section>
      <div className="flex items-center justify-end gap-2">
        {failure && (
          <p role="alert" className="min-w-0 flex-1 wrap-anywhere text-destructive">
            {failure}
          </p>
        )}
        <Button variant="outline" disabled={isSaving} onClick={onDone}>
          Skip
        </Button>
        <Button busy={isSaving} disabled={!notifications} onClick={() => void save()}>
          Get started
        </Button>
      </div>
    </div>
  );
}

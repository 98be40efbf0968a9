// The notification switches. Each one is saved as soon as it changes.
import { useState } from 'react';
import { type NotificationSettings, resolveNotificationSettings } from '@/shared/constants/preferences';
import type { DesktopConfig } from '@/shared/types/config';
import { errorMessage } from '@/ui/foundation/errorMessage';
import { ipc } from '@/ui/foundation/ipc';
import { showToast } from '@/ui/foundation/toast';
import { saveConfig } from '@/ui/foundation/useConfig';

type Change = Partial<NotificationSettings>;

let lastWrite: Promise<unknown> = Promise.resolve();

/** A write replaces all six switches, so it waits for the previous write and then includes the stored values. */
function writeNotificationSettings(change: Change): Promise<void> {
  const write = lastWrite.then(async () =>
    saveConfig({ notifications: { ...resolveNotificationSettings(await ipc.getConfig()), ...change } }),
  );
  lastWrite = write.catch(() => {});
  return write;
}

export function useNotificationSwitches(config: DesktopConfig | undefined) {
  const [unwritten, setUnwritten] = useState<Change[]>([]);

  async function write(change: Change): Promise<void> {
    setUnwritten((changes) => [...changes, change]);
    try {
      await writeNotificationSettings(change);
    } catch (error) {
      showToast('error', errorMessage(error));
    }
    setUnwritten((changes) => changes.filter((other) => other !== change));
  }

  return {
    notificationSettings: unwritten.reduce<NotificationSettings>(
      (switches, change) => ({ ...switches, ...change }),
      resolveNotificationSettings(config),
    ),
    handleNotificationChange: (field: keyof NotificationSettings) => (checked: boolean) =>
      void write({ [field]: checked }),
  };
}

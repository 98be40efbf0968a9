// Shows one notification when notifications are first enabled, and never again. The user sees that they work, and the
// system can ask for permission.
import type { ConfigManager } from '@/main/core/config/configManager';
import { createLogger } from '@/main/core/logging';
import { APP_NAME } from '@/shared/constants/app';
import type { Notifications } from '@/shell/contract';

const log = createLogger('notifications');

export class NotificationWelcome {
  /** The notification is being shown, or the configuration is being saved. */
  private isInProgress = false;

  constructor(
    private readonly notifications: Notifications,
    private readonly configManager: Pick<ConfigManager, 'getConfig' | 'updateConfig'>,
    private readonly iconPath: string,
  ) {}

  /** Call this whenever notifications may have been enabled. */
  fire(): void {
    const { notifications, welcomeProbeShown } = this.configManager.getConfig();
    if (this.isInProgress || welcomeProbeShown || !notifications.enabled || !this.notifications.isSupported()) return;
    this.isInProgress = true;
    const { iconPath } = this;
    const welcome = this.notifications.show({ title: APP_NAME, body: 'Notifications are enabled.', iconPath });
    welcome.once('shown', () => void this.remember());
    welcome.once('failed', ({ reason }) => {
      this.isInProgress = false;
      log.warn({ reason }, 'welcome notification failed');
    });
  }

  private async remember(): Promise<void> {
    try {
      await this.configManager.updateConfig({ welcomeProbeShown: true });
    } catch (error) {
      log.warn('failed to persist welcome probe flag', error);
    }
    this.isInProgress = false;
  }
}

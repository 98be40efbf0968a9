// Shows desktop notifications. The browser shows them on behalf of the document in the window, and only that document
// receives clicks. So every new document shows the open notifications again under the same tag.
import { readFileSync } from 'node:fs';
import type { NotificationEvents, NotificationOptions, Notifications } from '../contract';
import type { NotificationReport, NotificationView } from '../wire';
import { Emitter } from './emitter';
import type { ChromiumPage } from './page';
import { toBase64 } from './pageStream';

class DesktopNotification extends Emitter<NotificationEvents> {
  /**
   * Whether the current document shows the notification. When that document is unloaded, it closes the notification.
   */
  isHeld = false;

  constructor(readonly view: NotificationView) {
    super();
  }

  report({ event, reason = '' }: NotificationReport): void {
    if (event === 'failed') this.emit('failed', { reason });
    else this.emit(event, undefined);
  }
}

export class DesktopNotifications implements Notifications {
  private readonly live = new Map<number, DesktopNotification>();
  private lastId = 0;
  private page?: ChromiumPage;

  isSupported(): boolean {
    return true;
  }

  show({ title, body, iconPath }: NotificationOptions): DesktopNotification {
    const id = ++this.lastId;
    const notification = new DesktopNotification({ id, title, body, icon: iconPath && toDataUrl(iconPath) });
    this.live.set(id, notification);
    this.hand(notification);
    return notification;
  }

  attach(page: ChromiumPage): void {
    this.page = page;
    page.own.set('notification', (report: NotificationReport) => this.take(report));
    page.on('gone', () => {
      for (const notification of this.live.values()) notification.isHeld = false;
    });
    page.on('navigated', () => {
      for (const [id, notification] of this.live) {
        // The previous document has closed this notification, but its report may not arrive any more.
        if (notification.isHeld) this.take({ id, event: 'close' });
        else this.hand(notification);
      }
    });
  }

  private hand(notification: DesktopNotification): void {
    if (this.page?.isAppPage()) this.page.sendOwn('notify', notification.view);
  }

  private take(report: NotificationReport): void {
    const notification = this.live.get(report.id);
    if (!notification) return;
    if (report.event === 'shown') notification.isHeld = true;
    if (report.event === 'close' || report.event === 'failed') this.live.delete(report.id);
    notification.report(report);
  }
}

/** Returns `undefined` if the icon can't be read, because the notification is still useful without it. */
function toDataUrl(file: string): string | undefined {
  try {
    return `data:image/png;base64,${toBase64(readFileSync(file))}`;
  } catch {
    return undefined;
  }
}

// Notifications of the desktop. The browser shows them for the document in the window, and only that document hears of
// a click: so what stands on the desktop is handed to each new document, which shows it again under its old tag.
import { readFileSync } from 'node:fs';
import type { NotificationEvents, NotificationOptions, Notifications } from '../contract';
import type { NotificationReport, NotificationView } from '../wire';
import { Emitter } from './emitter';
import type { ChromiumPage } from './page';
import { toBase64 } from './pageStream';

class DesktopNotification extends Emitter<NotificationEvents> {
  /** A living document shows it, and closes it when it is left. */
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
        // What a document reports as it is left may come too late to be heard.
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

/** Without its icon a notification still says what it has to. */
function toDataUrl(file: string): string | undefined {
  try {
    return `data:image/png;base64,${toBase64(readFileSync(file))}`;
  } catch {
    return undefined;
  }
}

// Shows the desktop's notifications for the main process, and tells it what becomes of each.
import type { NotificationReport, NotificationView } from '../wire';
import type { Port } from './port';

export function showNotifications(port: Port): void {
  const shown = new Map<number, Notification>();
  const report = (id: number, event: NotificationReport['event'], reason?: string) => {
    if (event === 'close' || event === 'failed') shown.delete(id);
    port.send('#notification', { id, event, reason } satisfies NotificationReport);
  };

  port.subscribe('#notify', (value) => {
    const { id, title, body, icon } = value as NotificationView;
    try {
      const notification = new Notification(title, { body, icon, tag: String(id) });
      shown.set(id, notification);
      notification.onshow = () => report(id, 'shown');
      notification.onclose = () => report(id, 'close');
      notification.onerror = () => report(id, 'failed', `the browser's permission is "${Notification.permission}"`);
      notification.onclick = () => {
        // Many desktops let a window come to the front only for the click itself, which the main process hears of later.
        window.focus();
        report(id, 'click');
        notification.close();
      };
    } catch (error) {
      report(id, 'failed', String(error));
    }
  });

  // A click on one that has outlived its document would open a window of the browser's own.
  window.addEventListener('pagehide', () => {
    for (const notification of shown.values()) notification.close();
  });
}

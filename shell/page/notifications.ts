// Shows desktop notifications for the main process, and reports what happens to them.
import type { NotificationReport, NotificationView } from '../wire';
import type { Port } from './port';

/** As long as a double click can take. */
const PAUSE_MS = 500;

/** The second click of a double click on a notification would hit what is under it, such as “Send”. */
function pausePointer(): void {
  const pause = new AbortController();
  const ignore = (event: Event) => {
    event.preventDefault();
    event.stopImmediatePropagation();
  };
  for (const type of ['pointerdown', 'mousedown', 'click']) {
    window.addEventListener(type, ignore, { capture: true, signal: pause.signal });
  }
  setTimeout(() => pause.abort(), PAUSE_MS);
}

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
        // Do this here, because many desktops let a window come to the front only during the click, and the main
        // process is notified too late.
        window.focus();
        pausePointer();
        report(id, 'click');
        notification.close();
      };
    } catch (error) {
      report(id, 'failed', String(error));
    }
  });

  // Close the notifications with their document. Otherwise, a click on one would open a separate browser window.
  window.addEventListener('pagehide', () => {
    for (const notification of shown.values()) notification.close();
  });
}

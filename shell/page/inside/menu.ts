// Reports the context menus that the user opens in a page.
import type { InsideMessages } from '../../viewWire';
import { describeMenuRequest } from '../menuRequest';
import { toViewPoint } from './place';

export function watchMenus(tell: (request: InsideMessages['menu']) => void): void {
  window.addEventListener(
    'contextmenu',
    (event) => {
      // Ignore events that the page has created. Otherwise, it could open menus endlessly.
      if (!event.isTrusted) return;
      const request = { ...describeMenuRequest(event), at: toViewPoint({ x: event.clientX, y: event.clientY }) };
      // Wait until every listener of the page has been able to cancel the event.
      setTimeout(() => {
        if (!event.defaultPrevented) tell(request);
      });
    },
    true,
  );
}

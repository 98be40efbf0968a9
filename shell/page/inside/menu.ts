// The context menus that the user asks for in a page.
import type { InsideMessages } from '../../viewWire';
import { describeMenuRequest } from '../menuRequest';
import { toViewPoint } from './place';

export function watchMenus(tell: (request: InsideMessages['menu']) => void): void {
  window.addEventListener(
    'contextmenu',
    (event) => {
      // A page could ask for menus without end.
      if (!event.isTrusted) return;
      const request = { ...describeMenuRequest(event), at: toViewPoint({ x: event.clientX, y: event.clientY }) };
      // By then every listener of the page has had its chance to cancel the event.
      setTimeout(() => {
        if (!event.defaultPrevented) tell(request);
      });
    },
    true,
  );
}

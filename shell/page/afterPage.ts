// Handles events that the page has ignored.

/**
 * Calls `act` after all of the page's listeners have received an event, if none of them has prevented its default
 * action. If a listener stops the propagation of the event, `act` is still called under this condition, but the
 * browser's own default action never happens.
 */
export function afterPage<Type extends keyof WindowEventMap>(
  type: Type,
  concerns: (event: WindowEventMap[Type]) => boolean,
  act: (event: WindowEventMap[Type]) => void,
): void {
  listenPermanently(type, (event) => {
    if (!concerns(event)) return;
    // Add this listener only now, so that it runs after the page's own listeners on the window.
    const last = (current: WindowEventMap[Type]) => {
      if (current === event && !event.defaultPrevented) act(event);
    };
    window.addEventListener(type, last, { once: true });

    let prevented = false;
    const preventDefault = event.preventDefault.bind(event);
    event.preventDefault = () => {
      prevented = true;
      preventDefault();
    };
    for (const name of ['stopPropagation', 'stopImmediatePropagation'] as const) {
      const stop = event[name].bind(event);
      event[name] = () => {
        stop();
        window.removeEventListener(type, last);
        preventDefault();
        // Wait, because the page's listener may still call `preventDefault`.
        setTimeout(() => {
          if (!prevented) act(event);
          prevented = true;
        });
      };
    }
  });
}

/**
 * A document that is rewritten with `document.open` loses its listeners, so add them again. This has no effect if they
 * still exist.
 */
function listenPermanently<Type extends keyof WindowEventMap>(
  type: Type,
  listener: (event: WindowEventMap[Type]) => void,
): void {
  const listen = () => window.addEventListener(type, listener, true);
  listen();
  new MutationObserver(listen).observe(document, { childList: true });
}

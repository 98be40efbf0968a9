// Acting on an event only where the page leaves it alone.

/**
 * Runs `act` once every listener of the page has seen an event and none has prevented its default. An event that the
 * page keeps from travelling on is still the page's to prevent, but its browser default never happens.
 */
export function afterPage<Type extends keyof WindowEventMap>(
  type: Type,
  concerns: (event: WindowEventMap[Type]) => boolean,
  act: (event: WindowEventMap[Type]) => void,
): void {
  listenForGood(type, (event) => {
    if (!concerns(event)) return;
    // Added this late, it runs after the listeners that the page has on the window.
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
        // The same listener may still prevent it.
        setTimeout(() => {
          if (!prevented) act(event);
          prevented = true;
        });
      };
    }
  });
}

/** A document that is written anew by `document.open` loses its listeners. Where they are still there, nothing changes. */
function listenForGood<Type extends keyof WindowEventMap>(
  type: Type,
  listener: (event: WindowEventMap[Type]) => void,
): void {
  const listen = () => window.addEventListener(type, listener, true);
  listen();
  new MutationObserver(listen).observe(document, { childList: true });
}

// The shell's script within every document of an embedded view, in a world that the document cannot see: tells the
// shell what its protocol does not.
import { INSIDE_BINDING, INSIDE_CHOOSE, type InsideMessages } from '../../viewWire';
import { watchMenus } from './menu';
import { choose, watchPickers } from './pickers';
import { watchPointer } from './pointer';

const binding = (globalThis as unknown as Record<string, (message: string) => void>)[INSIDE_BINDING];

function tell<Name extends keyof InsideMessages>(name: Name, value: InsideMessages[Name]): void {
  binding?.(JSON.stringify({ name, value }));
}

/** A page can change its title without end, and to a text of any length: the shell hears of it in small pieces. */
const TITLE_LENGTH = 1000;
const TITLE_PAUSE_MS = 50;

function watchTitle(): void {
  let last = '';
  let waiting = false;
  const report = () => {
    waiting = false;
    const title = document.title.slice(0, TITLE_LENGTH);
    if (title !== last) tell('title', title);
    last = title;
  };
  new MutationObserver(() => {
    if (!waiting) setTimeout(report, TITLE_PAUSE_MS);
    waiting = true;
  }).observe(document, { subtree: true, childList: true, characterData: true });
  report();
}

function watchCopying(): void {
  // Told at once, so that a paste that follows waits for it. An event that the page made up copies nothing.
  const report = ({ isTrusted }: Event) => isTrusted && tell('copied', null);
  for (const type of ['copy', 'cut'] as const) window.addEventListener(type, report);
  // With the focus a document hears of what it missed. Some of that a page has copied by itself, and this click must not
  // let it through.
  let hasJustFocus = false;
  window.addEventListener('focus', () => {
    hasJustFocus = true;
    setTimeout(() => (hasJustFocus = false));
  });
  // A page's own buttons copy without those events.
  const onChange = (event: Event) => hasJustFocus || report(event);
  const listen = () => navigator.clipboard?.addEventListener('clipboardchange', onChange);
  if (window === window.top) listen();
  // Every frame begins with an empty document, and one that listened there can never be pasted into again.
  else
    for (const type of ['pointerdown', 'keydown']) window.addEventListener(type, listen, { once: true, capture: true });
}

/** The whole history is read with every step in it, and some of it is stored. */
const ADDRESS_LENGTH = 32_768;

function refuseHugeAddresses(): void {
  window.navigation?.addEventListener('navigate', (event) => {
    if (event.destination.url.length > ADDRESS_LENGTH) event.preventDefault();
  });
}

/** There a browser goes on to what is around the page. */
function watchLeaving(): void {
  window.addEventListener(
    'keydown',
    (event) => {
      const { key, ctrlKey, altKey, metaKey, shiftKey, isTrusted } = event;
      if (key !== 'Tab' || ctrlKey || altKey || metaKey || !isTrusted) return;
      setTimeout(() => {
        const isNowhere = document.activeElement === document.body;
        if (isNowhere && !event.defaultPrevented) tell('left', shiftKey ? 'backward' : 'forward');
      });
    },
    true,
  );
}

if (window === window.top) {
  watchTitle();
  refuseHugeAddresses();
  watchLeaving();
}
watchPointer((cursor) => tell('cursor', cursor));
watchCopying();
watchMenus((request) => tell('menu', request));
watchPickers((picker) => tell('picker', picker));
Object.defineProperty(globalThis, INSIDE_CHOOSE, { value: choose });

// The shell's script that runs inside every document of an embedded view, in a world that the document can't access. It
// reports what the browser's protocol doesn't.
import { INSIDE_BINDING, INSIDE_CHOOSE, type InsideMessages } from '../../viewWire';
import { watchMenus } from './menu';
import { choose, watchPickers } from './pickers';
import { watchPointer } from './pointer';

const binding = (globalThis as unknown as Record<string, (message: string) => void>)[INSIDE_BINDING];

function tell<Name extends keyof InsideMessages>(name: Name, value: InsideMessages[Name]): void {
  binding?.(JSON.stringify({ name, value }));
}

/**
 * Titles are shortened, and changes are throttled, because a page can change its title endlessly, and to a text of any
 * length.
 */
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
  // Report this immediately, so that the user's next paste waits for it. Ignore events that the page has created,
  // because they don't copy anything.
  const report = ({ isTrusted }: Event) => isTrusted && tell('copied', null);
  for (const type of ['copy', 'cut'] as const) window.addEventListener(type, report);
  // When a document receives the focus, it is notified of earlier clipboard changes. Ignore these: the page may have
  // made the changes without the user, and the click that gave it the focus must not permit them afterwards.
  let hasJustFocus = false;
  window.addEventListener('focus', () => {
    hasJustFocus = true;
    setTimeout(() => (hasJustFocus = false));
  });
  // Buttons in the page copy without `copy` and `cut` events.
  const onChange = (event: Event) => hasJustFocus || report(event);
  const listen = () => navigator.clipboard?.addEventListener('clipboardchange', onChange);
  if (window === window.top) listen();
  // In a frame, wait for the user's first action. Every frame begins with an empty document, and if this listener is
  // added to that document, pasting into the frame never works again.
  else
    for (const type of ['pointerdown', 'keydown']) window.addEventListener(type, listen, { once: true, capture: true });
}

/**
 * The complete history is read after every navigation, and a part of it is stored, so addresses must not be too long.
 */
const ADDRESS_LENGTH = 32_768;

function refuseHugeAddresses(): void {
  window.navigation?.addEventListener('navigate', (event) => {
    if (event.destination.url.length > ADDRESS_LENGTH) event.preventDefault();
  });
}

/** The addresses that a browser shows itself. Others, such as `tel:123`, are for another program. */
const PAGE_ADDRESS = /^(https?|about|blob|data|file):/;

/**
 * The browser would ask whether to start the program, in a dialog that nobody can see and that blocks all input for good.
 * So the address is treated like that of a new window, which the application may open outside.
 */
function openProgramsOutside(): void {
  window.navigation?.addEventListener('navigate', (event) => {
    const { url } = event.destination;
    if (PAGE_ADDRESS.test(url)) return;
    event.preventDefault();
    window.open(url);
  });
}

/**
 * Reports when the Tab key moves past the last or first element of the page, so that the focus can move on to the
 * window.
 *
 * Many pages are empty until their script has drawn them. If the user types a name, Tab and a password too early, Tab
 * must not leave such a page, because the password would go to the window. Shift+Tab always leaves it.
 */
function watchLeaving(): void {
  const isFrame = window !== window.top;
  let pressed: KeyboardEvent | undefined;
  let staysHere = false;
  window.addEventListener(
    'keydown',
    (event) => {
      const { key, ctrlKey, altKey, metaKey, isTrusted } = event;
      if (key !== 'Tab' || ctrlKey || altKey || metaKey || !isTrusted) return;
      // After the user has left the page, it doesn't have the focus, so it couldn't lose it again.
      if (!document.hasFocus()) window.focus();
      pressed = event;
      staysHere = !isFrame && !event.shiftKey && (document.activeElement ?? document.body) === document.body;
      // A frame of another site loses the focus later, when the page around it has looked for the next element.
      if (!isFrame) setTimeout(() => (pressed = undefined));
    },
    true,
  );
  // The browser moves the focus as part of the key's event. If it moves into a frame, the document still has the focus.
  window.addEventListener('blur', () => {
    if (!pressed || document.hasFocus()) return;
    if (staysHere) window.focus();
    else tell(isFrame ? 'leftFrame' : 'left', pressed.shiftKey ? 'backward' : 'forward');
  });
}

/**
 * Many pages focus a field when they open. This is reported only once, because the shell then blurs the field, and the page
 * may focus it again each time.
 */
const watchFirstFocus = () =>
  window.addEventListener('focusin', () => tell('focused', null), { capture: true, once: true });

/** The browser does this itself only for a real keyboard, not for keys that the shell sends. */
function leaveFullScreenOnEscape(): void {
  window.addEventListener(
    'keydown',
    (event) => {
      if (event.key !== 'Escape' || !event.isTrusted) return;
      if (!document.fullscreenElement) {
        // The page may have put an element around this frame into full screen.
        if (window !== window.top) tell('escaped', null);
        return;
      }
      event.preventDefault();
      event.stopImmediatePropagation();
      void document.exitFullscreen();
    },
    true,
  );
}

if (window === window.top) {
  watchTitle();
  refuseHugeAddresses();
}
openProgramsOutside();
watchLeaving();
watchFirstFocus();
watchPointer((cursor) => tell('cursor', cursor));
watchCopying();
leaveFullScreenOnEscape();
watchMenus((request) => tell('menu', request));
watchPickers((picker) => tell('picker', picker));
Object.defineProperty(globalThis, INSIDE_CHOOSE, { value: choose });

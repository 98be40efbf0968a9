// Prevents the browser's own reactions to keys, links, dropped files and right clicks, unless the page handles them
// itself, and reports the user's requests to the main process.
import { latinKey } from '@/shared/utils/latinKey';
import type { Shortcut } from '../contract';
import type { WatchedShortcut, WindowReport } from '../wire';
import { afterPage } from './afterPage';
import { describeMenuRequest, isEditable, linkAt } from './menuRequest';
import type { Port } from './port';

export const isMac = navigator.platform.startsWith('Mac');

/**
 * With Ctrl or Cmd, these keys open the browser's own features: tabs, windows, the search bar, bookmarks, printing,
 * developer tools.
 */
const BROWSER_LETTERS = new Set([...'rpsutnwolkedjhfg123456789', 'tab', 'pageup', 'pagedown', 'f4', 'f5']);
/** With Ctrl or Cmd, these keys belong to the browser only if Shift is pressed too. Without Shift, they edit text. */
const WITH_SHIFT = new Set([...'bcim', 'delete']);
/** On macOS, the browser's developer tools open with Cmd and Option. */
const MAC_WITH_OPTION = new Set([...'bcijpu']);
/** On macOS, these keys hide, minimise or close the window in every application, so the browser may handle them. */
const MAC_KEEPS = new Set(['h', 'm', 'w']);
const BROWSER_KEYS = new Set([
  'f1',
  'f3',
  'f5',
  'f6',
  'f7',
  'f10',
  'f11',
  'f12',
  'browserback',
  'browserforward',
  'browserrefresh',
  'browserhome',
  'browsersearch',
  'browserfavorites',
]);
const WITH_ALT = new Set(['arrowleft', 'arrowright', 'home', 'd', 'e', 'f']);

function isBrowserKey(event: KeyboardEvent): boolean {
  const key = latinKey(event);
  if (event.getModifierState('AltGraph')) return false;
  if (isMac ? event.metaKey : event.ctrlKey) {
    if (event.altKey) return isMac && MAC_WITH_OPTION.has(key);
    if (isMac && MAC_KEEPS.has(key)) return false;
    return BROWSER_LETTERS.has(key) || (event.shiftKey && WITH_SHIFT.has(key));
  }
  if (event.altKey) return !isMac && WITH_ALT.has(key);
  return BROWSER_KEYS.has(key) || (key === 'escape' && event.shiftKey);
}

/** While an embedded view has the focus, the target of events is the element that shows the view. */
const viewOf = ({ target }: Event) => (target instanceof HTMLElement ? target.dataset.view : undefined);

function matches(shortcut: Shortcut & { view?: number }, event: KeyboardEvent): boolean {
  return (
    (shortcut.view === undefined || String(shortcut.view) === viewOf(event)) &&
    latinKey(event) === shortcut.key.toLowerCase() &&
    (shortcut.ctrlOrCmd ?? (event.ctrlKey || event.metaKey)) === (event.ctrlKey || event.metaKey) &&
    (shortcut.shift ?? event.shiftKey) === event.shiftKey &&
    (shortcut.alt ?? event.altKey) === event.altKey
  );
}

/** A document inside another one has no port. There, the browser's reactions are prevented, but nothing is reported. */
export function guardInput(port: Port | undefined): void {
  guardKeys(port);
  guardDrops();
  afterPage(
    'contextmenu',
    () => true,
    (event) => {
      event.preventDefault();
      port?.send('#context-menu', describeMenuRequest(event));
    },
  );
  if (port) {
    guardLinks(port);
    reportWindow(port);
  }
}

function guardKeys(port: Port | undefined): void {
  let watched: WatchedShortcut[] = [];
  port?.subscribe('#shortcuts', (value) => (watched = value as WatchedShortcut[]));

  window.addEventListener(
    'keydown',
    (event) => {
      // Take the last match, because the shortcuts of a view come after those of the window.
      const shortcut = watched.findLast((one) => one.first && matches(one, event));
      if (!shortcut) return;
      event.preventDefault();
      event.stopImmediatePropagation();
      port?.send('#shortcut', shortcut.id);
    },
    true,
  );
  const find = (event: KeyboardEvent) => watched.find((one) => !one.first && matches(one, event));
  afterPage(
    'keydown',
    (event) => isBrowserKey(event) || find(event) !== undefined,
    (event) => {
      event.preventDefault();
      const shortcut = find(event);
      if (shortcut) port?.send('#shortcut', shortcut.id);
    },
  );
}

/** Prevents the browser from opening a file or link that is dropped where the page doesn't accept it. */
function guardDrops(): void {
  const wouldOpen = ({ dataTransfer, target }: DragEvent) =>
    dataTransfer !== null &&
    (dataTransfer.types.includes('Files') || (dataTransfer.types.includes('text/uri-list') && !isEditable(target)));
  // Handle "dragenter" too: an element receives "dragover" only with the next movement, and the drop may happen before
  // that.
  for (const type of ['dragenter', 'dragover'] as const) {
    afterPage(type, wouldOpen, (event) => {
      event.preventDefault();
      event.dataTransfer!.dropEffect = 'none';
    });
  }
  afterPage('drop', wouldOpen, (event) => event.preventDefault());
}

function guardLinks(port: Port): void {
  const follow = (event: MouseEvent) => {
    const link = linkAt(event)!;
    const isModified = event.button === 1 || event.ctrlKey || event.metaKey || event.shiftKey;
    const elsewhere = isModified || !['', '_self', '_top', '_parent'].includes(link.target);
    const sameDocument = link.href.split('#')[0] === location.href.split('#')[0] && link.hash !== '';
    if (link.hasAttribute('download') || link.protocol === 'javascript:' || (sameDocument && !elsewhere)) return;
    event.preventDefault();
    port.send(elsewhere ? '#open' : '#navigate', link.href);
  };
  afterPage('click', (event) => linkAt(event) !== undefined, follow);
  afterPage('auxclick', (event) => event.button === 1 && linkAt(event) !== undefined, follow);

  window.open = (url) => {
    if (url) port.send('#open', new URL(url, document.baseURI).href);
    return null;
  };

  // This event reports navigation by scripts and forms. Documents without their own origin don't receive it.
  window.navigation?.addEventListener('navigate', (event) => {
    const staysHere =
      event.destination.sameDocument || event.hashChange || ['reload', 'traverse'].includes(event.navigationType);
    if (staysHere || event.downloadRequest !== null || !event.cancelable) return;
    event.preventDefault();
    port.send('#navigate', event.destination.url);
  });
}

/** Reports what the browser's protocol doesn't report, or only with a delay. */
function reportWindow(port: Port): void {
  const dark = matchMedia('(prefers-color-scheme: dark)');
  const report = () => {
    const seen: WindowReport = {
      focused: document.hasFocus(),
      dark: dark.matches,
      width: innerWidth,
      height: innerHeight,
    };
    port.send('#window', seen);
  };
  for (const type of ['focus', 'blur', 'resize', 'pagehide'] as const) window.addEventListener(type, report);
  dark.addEventListener('change', report);
  report();
}

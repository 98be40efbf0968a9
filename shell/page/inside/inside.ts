// The shell's script within every document of an embedded view, in a world that the document cannot see: tells the
// shell what its protocol does not.
import { INSIDE_BINDING, INSIDE_CHOOSE, type InsideMessages } from '../../wire';
import { watchMenus } from './menu';
import { choose, watchPickers } from './pickers';
import { watchPointer } from './pointer';

const binding = (globalThis as unknown as Record<string, (message: string) => void>)[INSIDE_BINDING];

function tell<Name extends keyof InsideMessages>(name: Name, value: InsideMessages[Name]): void {
  binding?.(JSON.stringify({ name, value }));
}

function watchTitle(): void {
  let last = '';
  const report = () => {
    if (document.title === last) return;
    last = document.title;
    tell('title', last);
  };
  new MutationObserver(report).observe(document, { subtree: true, childList: true, characterData: true });
  report();
}

function watchCopying(): void {
  // Told when the event is over, and with it the copying.
  const report = () => setTimeout(() => tell('copied', null));
  for (const type of ['copy', 'cut'] as const) window.addEventListener(type, report);
  // A page's own buttons copy without those events.
  navigator.clipboard?.addEventListener('clipboardchange', report);
}

if (window === window.top) watchTitle();
watchPointer((cursor) => tell('cursor', cursor));
watchCopying();
watchMenus((request) => tell('menu', request));
watchPickers((picker) => tell('picker', picker));
Object.defineProperty(globalThis, INSIDE_CHOOSE, { value: choose });

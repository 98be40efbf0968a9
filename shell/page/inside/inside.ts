// The shell's script within every document of an embedded view, in a world that the document cannot see: tells the
// shell what its protocol does not.
import { INSIDE_BINDING, type InsideMessages } from '../../wire';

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

if (window === window.top) watchTitle();

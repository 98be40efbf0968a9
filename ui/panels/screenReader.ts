// Terminals and code editors provide text for screen readers only if one is running. That text doubles the processor
// time for a terminal's output, and multiplies it by up to ten for some files.
import { ipc } from '@/ui/foundation/ipc';

/** Calls back once a screen reader is running. One that starts later is noticed when the focus enters the element. */
export function onScreenReader(element: HTMLElement, callback: () => void): void {
  let isFound = false;
  const ask = async () => {
    if (!(await ipc.hasScreenReader()) || isFound) return;
    isFound = true;
    element.removeEventListener('focusin', ask);
    callback();
  };
  element.addEventListener('focusin', ask);
  void ask();
}

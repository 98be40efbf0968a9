// Terminals and code editors provide text for a screen reader only when one is running. It makes a terminal's output take
// twice as much processor time, and some files up to ten times as much.
import { ipc } from '@/ui/foundation/ipc';

/** Calls back once there is a screen reader. One that starts later is noticed when the focus enters the element. */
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

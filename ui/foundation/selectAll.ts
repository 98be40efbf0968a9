// Ctrl+A selects the text that the user works with, not that of the whole window.
import { latinKey } from '@/shared/utils/latinKey';

/** Selects everything in the element if this is the key for it. */
export function selectAllOnKey(event: KeyboardEvent, element: Element): void {
  const isSelectAll = latinKey(event) === 'a' && (event.ctrlKey || event.metaKey) && !event.altKey && !event.shiftKey;
  if (!isSelectAll) return;
  event.preventDefault();
  getSelection()?.selectAllChildren(element);
}

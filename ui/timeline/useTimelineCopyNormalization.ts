// What is copied out of a conversation keeps its structure and loses the application's looks.
import { useEffect, type RefObject } from 'react';

/** No part of what is said; a selection runs over it, and its plain text leaves it out by itself. */
const CONTROLS = 'style, button, .select-none';
const OWN_ATTRIBUTES = ['class', 'style', 'data-testid'];

export function sanitizeCopiedFragment(fragment: DocumentFragment): string {
  const container = document.createElement('div');
  container.append(fragment);
  for (const control of container.querySelectorAll(CONTROLS)) control.remove();
  for (const element of container.querySelectorAll('*')) {
    for (const name of OWN_ATTRIBUTES) element.removeAttribute(name);
  }
  return container.innerHTML;
}

export function useTimelineCopyNormalization(root: RefObject<HTMLElement | null>): void {
  useEffect(() => {
    const onCopy = (event: ClipboardEvent) => {
      const selection = document.getSelection();
      const range = selection?.rangeCount ? selection.getRangeAt(0) : undefined;
      if (!selection || !range || !event.clipboardData) return;
      if (!root.current?.contains(range.startContainer) && !root.current?.contains(range.endContainer)) return;
      event.clipboardData.setData('text/plain', selection.toString());
      event.clipboardData.setData('text/html', sanitizeCopiedFragment(range.cloneContents()));
      event.preventDefault();
    };
    document.addEventListener('copy', onCopy);
    return () => document.removeEventListener('copy', onCopy);
  }, [root]);
}

// Text copied from a conversation keeps its structure but not the application's styles. Ctrl+A selects the whole
// conversation. While the user selects text with the mouse, the scroller has the attribute `data-selecting`.
import { useEffect, type RefObject } from 'react';
import { latinKey } from '@/shared/utils/latinKey';
import { CHAT_SCROLLER_ATTR, COPY_TEXT_ATTR } from '@/shared/constants/app';
import { renderSelectedPages } from './layout/Pages';

/** Elements that aren't part of the text. The browser leaves them out of the selection's plain text by itself. */
const CONTROLS = 'style, button, .select-none, div:empty';
const OWN_ATTRIBUTES = ['class', 'style', 'data-testid', 'data-escape'];

export function sanitizeCopiedFragment(fragment: DocumentFragment): string {
  const container = document.createElement('div');
  container.append(fragment);
  for (const word of container.querySelectorAll(`[${COPY_TEXT_ATTR}]`)) word.replaceWith(word.textContent);
  for (const control of container.querySelectorAll(CONTROLS)) control.remove();
  for (const element of container.querySelectorAll('*')) {
    for (const name of OWN_ATTRIBUTES) element.removeAttribute(name);
  }
  return container.innerHTML;
}

/**
 * Part of a code block stays code: if it were pasted without a `pre`, it would lose its line breaks and indentation.
 */
function selectedContents(range: Range): DocumentFragment {
  const fragment = range.cloneContents();
  const around = range.commonAncestorContainer;
  if ((around instanceof Element ? around : around.parentElement)?.closest('pre')) {
    const pre = document.createElement('pre');
    pre.append(fragment);
    fragment.append(pre);
  }
  return fragment;
}

export function useTimelineCopyNormalization(root: RefObject<HTMLElement | null>): void {
  useEffect(() => {
    const onCopy = (event: ClipboardEvent) => {
      renderSelectedPages();
      const selection = document.getSelection();
      const range = selection?.rangeCount ? selection.getRangeAt(0) : undefined;
      if (!selection || !range || range.collapsed || !event.clipboardData) return;
      if (!root.current?.contains(range.startContainer) && !root.current?.contains(range.endContainer)) return;
      event.clipboardData.setData('text/plain', selection.toString());
      event.clipboardData.setData('text/html', sanitizeCopiedFragment(selectedContents(range)));
      event.preventDefault();
    };
    const onKeyDown = (event: KeyboardEvent) => {
      const isSelectAll = latinKey(event) === 'a' && (event.ctrlKey || event.metaKey) && !event.altKey;
      if (!isSelectAll || event.shiftKey || !root.current) return;
      event.preventDefault();
      getSelection()?.selectAllChildren(root.current);
    };
    const scroller = root.current?.closest<HTMLElement>(`[${CHAT_SCROLLER_ATTR}]`);
    const onSelectionChange = () => {
      if (scroller?.matches(':active') && !getSelection()?.isCollapsed) scroller.dataset.selecting ??= 'drag';
    };
    // Shift+click extends the selection right after this event. Later changes of the page would have no effect on it.
    const onPress = ({ shiftKey, target }: PointerEvent) => {
      const isOnButton = target instanceof Element && target.closest('button');
      if (scroller && shiftKey && !isOnButton) scroller.dataset.selecting = 'click';
    };
    const onRelease = () => delete scroller?.dataset.selecting;
    const listening = new AbortController();
    const { signal } = listening;
    document.addEventListener('selectionchange', onSelectionChange, { signal });
    for (const type of ['pointerup', 'pointercancel']) document.addEventListener(type, onRelease, { signal });
    document.addEventListener('copy', onCopy, { signal });
    scroller?.addEventListener('keydown', onKeyDown, { signal });
    scroller?.addEventListener('pointerdown', onPress, { signal });
    return () => listening.abort();
  }, [root]);
}

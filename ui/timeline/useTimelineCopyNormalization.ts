// Text copied from a conversation keeps its structure but not the application's styles. Ctrl+A selects the whole
// conversation. While the user selects text with the mouse, the scroller has the attribute `data-selecting`.
import { useEffect, type RefObject } from 'react';
import { CHAT_SCROLLER_ATTR, COPY_TEXT_ATTR } from '@/shared/constants/app';
import { selectAllOnKey } from '@/ui/foundation/selectAll';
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

/** Returns the outermost element around the node that doesn't contain `outside`, but nothing around an item or a cell. */
function blockAround(node: Node, outside: Node): Node {
  const parent = node.parentElement!;
  return parent.matches('li, td, th') || parent.contains(outside) ? node : blockAround(parent, outside);
}

/**
 * Leaves out blocks that the selection only touches: a triple click also selects the beginning of the next one, and a
 * drag may start at the end of the previous one. Otherwise, a single word would be pasted as a list or table.
 */
function withoutTouchedBlocks(range: Range): Range {
  const isContent = (node: Node) => {
    if (!(node instanceof Text)) return node instanceof HTMLImageElement || node instanceof HTMLInputElement;
    const start = node === range.startContainer ? range.startOffset : 0;
    const text = node.data.slice(start, node === range.endContainer ? range.endOffset : undefined);
    return (node.parentElement!.closest('pre') ? text : text.trim()) !== '';
  };
  const contents = document.createTreeWalker(range.commonAncestorContainer, NodeFilter.SHOW_ALL, (node) => {
    if (!range.intersectsNode(node)) return NodeFilter.FILTER_REJECT;
    return isContent(node) ? NodeFilter.FILTER_ACCEPT : NodeFilter.FILTER_SKIP;
  });
  const first = contents.firstChild();
  contents.currentNode = contents.root;
  const last = contents.lastChild();
  const result = range.cloneRange();
  if (first && first !== range.startContainer) result.setStartBefore(blockAround(first, range.startContainer));
  if (last && last !== range.endContainer) result.setEndAfter(blockAround(last, range.endContainer));
  return result;
}

/**
 * Keeps the numbers and columns if the selection begins in the middle of a list or a row. `copies` are copies of the
 * selected children of `parent`.
 */
function keepPlaces(parent: Element, copies: DocumentFragment, range: Range): void {
  const selectedIn = (element: Element) => [...element.children].findIndex((child) => range.intersectsNode(child));
  let original = parent.children[selectedIn(parent)];
  for (let copy = copies.firstElementChild; copy && original; copy = copy.firstElementChild) {
    const skipped = selectedIn(original);
    if (original instanceof HTMLOListElement) {
      const number = original.start + skipped;
      copy.setAttribute('start', String(number));
      // LibreOffice adds the first item to the paragraph at the caret, and would give its number to the second one.
      copy.children[1]?.setAttribute('value', String(number + 1));
    }
    // Cells of a single row need no columns.
    if (original.matches('tr') && original !== range.commonAncestorContainer)
      copy.prepend(...[...original.children].slice(0, skipped).map((cell) => cell.cloneNode()));
    original = original.children[skipped];
  }
}

/**
 * Part of a table, list or code block stays one. Without the element around them, pasted cells would become a single
 * word, items would lose their numbers, and code its line breaks.
 */
function selectedContents(range: Range): DocumentFragment {
  const fragment = range.cloneContents();
  const around = range.commonAncestorContainer;
  const innermost = around instanceof Element ? around : around.parentElement!;
  const isItemWithItems = innermost.matches('li') && fragment.querySelector('li');
  let outer = innermost.closest('pre') ?? innermost;
  while (outer.matches('table, thead, tbody, tr, ol, ul, pre') || (isItemWithItems && outer === innermost)) {
    const copy = document.createElement(outer.localName);
    copy.append(fragment);
    fragment.append(copy);
    outer = outer.parentElement!;
  }
  keepPlaces(outer, fragment, range);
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
      event.clipboardData.setData('text/html', sanitizeCopiedFragment(selectedContents(withoutTouchedBlocks(range))));
      event.preventDefault();
    };
    const onKeyDown = (event: KeyboardEvent) => root.current && selectAllOnKey(event, root.current);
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

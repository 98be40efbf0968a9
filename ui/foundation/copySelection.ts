// Copies selected text with its structure but without the application's styles. Otherwise, the browser would copy the
// colours too, and what is pasted into a letter would stand on a grey or black background.
import { COPY_TEXT_ATTR } from '@/shared/constants/app';

/** Elements that aren't part of the visible text, such as the heading of footnotes, which is only for screen readers. */
const INVISIBLE = 'style, button, .select-none, .sr-only, div:empty';
/** Links to files and footnotes, which only work here. Some would also tell the recipient where a file is. */
const LOCAL_LINKS = 'a:not([href^="http"], [href^="mailto:"], [href^="tel:"])';
const OWN_ATTRIBUTES = ['class', 'style', 'data-testid', 'data-escape'];
/** Stands for a line break that only shows because of a style, as in typed text and in the cells of a grid. */
const STYLED_BREAK = '\u2028';
/** With this style, a spreadsheet doesn't begin a new row there. */
const BREAK = '<br style="mso-data-placement:same-cell">';

export function sanitizeCopiedFragment(fragment: DocumentFragment): string {
  const container = document.createElement('div');
  container.append(fragment);
  for (const word of container.querySelectorAll(`[${COPY_TEXT_ATTR}]`)) word.replaceWith(word.textContent);
  for (const link of container.querySelectorAll(LOCAL_LINKS)) link.replaceWith(...link.childNodes);
  // Letters and e-mails would lose the checkboxes of tasks.
  for (const box of container.querySelectorAll<HTMLInputElement>('[type=checkbox]'))
    box.replaceWith(box.checked ? '☑' : '☐');
  for (const element of container.querySelectorAll(INVISIBLE)) element.remove();
  for (const element of container.querySelectorAll<HTMLElement>('*')) {
    // Keeps the figures in a table aligned.
    if (element.style.textAlign) element.setAttribute('align', element.style.textAlign);
    for (const name of OWN_ATTRIBUTES) element.removeAttribute(name);
  }
  // LibreOffice and some editors on the web show <del> as ordinary text.
  return container.innerHTML.replaceAll(STYLED_BREAK, BREAK).replaceAll(/<(\/?)del>/g, '<$1s>');
}

/** `copies` are copies of what is selected, so they contain the same texts in the same order. */
function markStyledBreaks(copies: DocumentFragment, range: Range): void {
  const originals = document.createNodeIterator(range.commonAncestorContainer, NodeFilter.SHOW_TEXT);
  const texts = document.createNodeIterator(copies, NodeFilter.SHOW_TEXT);
  let original = originals.nextNode();
  while (original && !range.intersectsNode(original)) original = originals.nextNode();
  for (let text = texts.nextNode() as Text | null; text; text = texts.nextNode() as Text | null) {
    const around = original?.parentElement;
    original = originals.nextNode();
    if (!around || !text.data.includes('\n') || around.closest('pre')) continue;
    if (getComputedStyle(around).whiteSpace === 'pre-wrap') text.data = text.data.replaceAll('\n', STYLED_BREAK);
  }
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

/** The browser counts on from the last item that has a number of its own. */
const numberOf = (list: HTMLOListElement, index: number): number =>
  [...list.children]
    .slice(0, index + 1)
    .reduce((last, item) => (item as HTMLLIElement).value || last + 1, list.start - 1);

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
      copy.setAttribute('start', String(numberOf(original, skipped)));
      // LibreOffice adds the first item to the paragraph at the caret, and would give its number to the second one.
      copy.children[1]?.setAttribute('value', String(numberOf(original, skipped + 1)));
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
  markStyledBreaks(fragment, range);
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

type CopyEvent = Pick<ClipboardEvent, 'clipboardData' | 'preventDefault'>;

/** Leaves the event alone if nothing is selected. */
export function copySelection(event: CopyEvent): void {
  const selection = document.getSelection();
  if (!selection?.rangeCount || selection.isCollapsed || !event.clipboardData) return;
  const contents = selectedContents(withoutTouchedBlocks(selection.getRangeAt(0)));
  event.clipboardData.setData('text/plain', selection.toString());
  event.clipboardData.setData('text/html', sanitizeCopiedFragment(contents));
  event.preventDefault();
}

/** For text that is invisible, above a picture of it. With its styles, it would be invisible in an e-mail too. */
export function copyAsPlainText(event: CopyEvent): void {
  const text = String(document.getSelection());
  if (!text || !event.clipboardData) return;
  event.clipboardData.setData('text/plain', text);
  event.preventDefault();
}

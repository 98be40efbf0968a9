// Helpers for the shell's own elements in the page. They use the application's colours, and the page's styles can't
// affect them.

const BASE = `
  :host { all: initial; }
  * { box-sizing: border-box; margin: 0;
    scrollbar-width: thin; scrollbar-color: var(--border-emphasis, #80808066) transparent; }
  .panel {
    color: var(--foreground, light-dark(#1c1c24, #ececf2)); background: var(--raised, light-dark(#fff, #272734));
    border: 1px solid var(--border, light-dark(#e1e1e6, #2c2c39)); border-radius: 10px;
    box-shadow: var(--shadow-menu, 0 12px 32px -8px #0006);
    font: 400 13px/20px 'Geist Variable', system-ui, sans-serif; font-variant: no-common-ligatures tabular-nums;
    cursor: default; user-select: none;
  }
`;

/** The styles of dialogs. */
export const CONTROLS = `
  h2 { font-size: 14px; font-weight: 600; }
  .row { display: flex; gap: 8px; }
  button, input { font: inherit; color: inherit; height: 30px; padding: 0 12px;
    border: 1px solid var(--border-emphasis, #80808066); border-radius: 6px; background: none; }
  input { flex: 1; min-width: 0; user-select: text; }
  button:hover { background: var(--hover, #80808014); }
  button.main { border-color: transparent; background: var(--accent, #4a5bd4); color: var(--on-accent, #fff); }
  :focus-visible { outline: 2px solid var(--accent, #4a5bd4); outline-offset: 1px; }
`;

/**
 * Adds an element to the page in its own shadow root, with the base styles and the given ones. It becomes the last
 * child of `parent`.
 */
export function createOverlay(
  element: HTMLElement,
  styles: string,
  parent: Element = document.documentElement,
): HTMLElement {
  const host = document.createElement('div');
  const root = host.attachShadow({ mode: 'closed' });
  // Use a constructed stylesheet, because the page's policy may forbid inline styles.
  const sheet = new CSSStyleSheet();
  sheet.replaceSync(BASE + styles);
  root.adoptedStyleSheets = [sheet];
  root.append(element);
  parent.append(host);
  return host;
}

/** Opens a modal dialog above everything else in the page. The returned function closes it. */
export function openModal(dialog: HTMLDialogElement, styles: string, onCancel: () => void): () => void {
  // Listens on the window, because a modal dialog of the page would otherwise handle the key first.
  const onEscape = (event: KeyboardEvent) => {
    if (event.key !== 'Escape' || event.isComposing) return;
    event.preventDefault();
    event.stopImmediatePropagation();
    onCancel();
  };
  window.addEventListener('keydown', onEscape, true);
  dialog.addEventListener('cancel', (event) => {
    event.preventDefault();
    onCancel();
  });
  // Hide these events from the page. Otherwise, its shortcuts would act, and an open dialog of the page would block
  // scrolling, or close because the user pressed outside it.
  for (const type of ['keydown', 'wheel', 'touchmove', 'pointerdown']) {
    dialog.addEventListener(type, (event) => event.stopPropagation());
  }
  const host = createOverlay(dialog, styles);
  const selection = getSelection();
  const caret = selection?.rangeCount ? selection.getRangeAt(0) : undefined;
  dialog.showModal();
  return () => {
    window.removeEventListener('keydown', onEscape, true);
    // Closing returns the focus to where it was, but not the caret, so what the user types into rich text would be lost.
    dialog.close();
    host.remove();
    if (!caret || !(document.activeElement as HTMLElement | null)?.isContentEditable) return;
    selection?.removeAllRanges();
    selection?.addRange(caret);
  };
}

export function make<Tag extends keyof HTMLElementTagNameMap>(
  tag: Tag,
  properties: Partial<HTMLElementTagNameMap[Tag]>,
): HTMLElementTagNameMap[Tag] {
  return Object.assign(document.createElement(tag), properties);
}

export function line(...children: HTMLElement[]): HTMLElement {
  const row = make('div', { className: 'row' });
  row.append(...children);
  return row;
}

// Shows a simple dialog for choosing files and folders, for desktops that have none. If the desktop has one, blocks the
// page while that dialog is open.
import type { OpenDialogOptions } from '../contract';
import type { FolderView } from '../wire';
import { CONTROLS, line, make, openModal } from './overlay';
import type { Port } from './port';

type Entry = FolderView['entries'][number];

const STYLES = `${CONTROLS}
  dialog { width: min(560px, 90vw); height: min(460px, 90vh); padding: 16px; margin: auto; }
  dialog[open] { display: flex; flex-direction: column; gap: 12px; }
  dialog::backdrop { background: #00000080; }
  .list { flex: 1; overflow: auto; padding: 4px; border: 1px solid var(--border, #80808040); border-radius: 6px; }
  .entry { height: 26px; padding: 3px 8px; border-radius: 4px; overflow: hidden; text-overflow: ellipsis; white-space: nowrap; }
  .entry[aria-selected=true] { background: var(--selected, #80808029); }
  .end { justify-content: flex-end; }
`;

export function drawFileDialog(port: Port): void {
  port.subscribe('#open-dialog', (value) => {
    const { id, options, folder } = value as { id: number; options: OpenDialogOptions; folder: FolderView };
    showFileDialog(port, id, options, folder);
  });

  let stopWaiting: (() => void) | undefined;
  port.subscribe('#wait', (isOpen) => {
    stopWaiting?.();
    stopWaiting = isOpen ? waitForDesktop(() => port.send('#wait-left')) : undefined;
  });
}

/**
 * Blocks the page while the desktop shows a dialog. `onLeave` is called when the user clicks on the page, presses Escape,
 * or switches back to the window and types there.
 */
function waitForDesktop(onLeave: () => void): () => void {
  const cover = make('dialog', { ariaLabel: 'A file dialog is open' });
  cover.addEventListener('pointerdown', onLeave);
  const close = openModal(cover, 'dialog { opacity: 0; } dialog::backdrop { background: none; }', onLeave);
  const blocked = new AbortController();
  const unblock = () => {
    blocked.abort();
    close();
  };
  const onKey = ({ key }: KeyboardEvent) => {
    if (key.length > 1) return;
    // Unblock the page immediately, so that the field that had the focus receives this character.
    unblock();
    onLeave();
  };
  // Ignore earlier keys: they are meant for the dialog, which takes a moment to open.
  const onReturn = () => window.addEventListener('keydown', onKey, { capture: true, signal: blocked.signal });
  window.addEventListener('focus', onReturn, { signal: blocked.signal });
  return unblock;
}

function showFileDialog(port: Port, id: number, options: OpenDialogOptions, start: FolderView): void {
  const { files = false, directories = false, multiple = false, filters = [] } = options;
  const dialog = make('dialog', { className: 'panel' });
  const path = make('input', { type: 'text', ariaLabel: 'Folder', spellcheck: false });
  const list = make('div', { className: 'list', tabIndex: 0, role: 'listbox', ariaMultiSelectable: String(multiple) });
  const up = make('button', { textContent: 'Up' });
  const cancel = make('button', { textContent: 'Cancel' });
  const choose = make('button', { textContent: 'Open', className: 'main' });
  const title = make('h2', { textContent: options.title });
  dialog.append(title, line(path, up), list, line(cancel, choose));
  dialog.lastElementChild!.classList.add('end');

  let folder = start;
  const chosen = new Set<Entry>();
  const endings = filters.flatMap(({ extensions }) => extensions).map((extension) => `.${extension.toLowerCase()}`);
  const isOffered = ({ isFolder, name }: Entry) =>
    isFolder || (files && (endings.length === 0 || endings.some((ending) => name.toLowerCase().endsWith(ending))));

  const resetPath = () => {
    path.value = folder.path;
    path.setCustomValidity('');
  };
  const unselect = () => {
    chosen.clear();
    for (const one of list.children) one.ariaSelected = 'false';
  };
  const drawEntry = (entry: Entry) => {
    const textContent = entry.isFolder ? `${entry.name}/` : entry.name;
    const element = make('div', { className: 'entry', role: 'option', textContent });
    element.addEventListener('click', (event) => select(entry, element, multiple && (event.ctrlKey || event.metaKey)));
    element.addEventListener('dblclick', () => (entry.isFolder ? void go(entry.path) : finish([entry.path])));
    return element;
  };
  const show = (next: FolderView) => {
    folder = next;
    chosen.clear();
    resetPath();
    up.disabled = folder.parent === null;
    list.replaceChildren(...folder.entries.filter(isOffered).map(drawEntry));
    list.scrollTop = 0;
  };
  const select = (entry: Entry, element: Element, add: boolean) => {
    resetPath();
    if (!add) unselect();
    if (!chosen.delete(entry)) chosen.add(entry);
    element.ariaSelected = String(chosen.has(entry));
    element.scrollIntoView({ block: 'nearest' });
  };
  /** Returns whether the folder is now shown. */
  const go = async (to: string) => {
    path.value = to;
    const next = to && (await port.invoke('#list-folder', { from: folder.path, path: to }).catch(() => undefined));
    // The user may have done something else before a slow folder responded.
    if (path.value !== to) return false;
    if (next) show(next as FolderView);
    else {
      path.setCustomValidity("There is no such folder, or it can't be read.");
      path.reportValidity();
    }
    return Boolean(next);
  };
  const finish = (paths: string[]) => {
    close();
    port.send('#open-dialog-done', { id, paths });
  };
  const accept = async () => {
    // The user has typed a path, and the list doesn't show that folder yet.
    if (path.value !== folder.path) {
      if ((await go(path.value)) && directories) finish([folder.path]);
      return;
    }
    const [first] = chosen;
    const wanted = [...chosen].filter(({ isFolder }) => (isFolder ? directories : files));
    if (wanted.length > 0) finish(wanted.map((entry) => entry.path));
    else if (first) void go(first.path);
    else if (directories) finish([folder.path]);
  };

  up.addEventListener('click', () => void go(folder.parent ?? folder.path));
  cancel.addEventListener('click', () => finish([]));
  choose.addEventListener('click', () => void accept());
  path.addEventListener('input', () => {
    unselect();
    path.setCustomValidity('');
  });
  path.addEventListener('keydown', (event) => event.key === 'Enter' && void go(path.value));
  list.addEventListener('keydown', (event) => {
    const rows = [...list.children] as HTMLElement[];
    const at = rows.findIndex((row) => row.ariaSelected === 'true');
    const [marked] = chosen;
    if (event.key === 'ArrowDown') rows[Math.min(at + 1, rows.length - 1)]?.click();
    else if (event.key === 'ArrowUp') rows[Math.max(at - 1, 0)]?.click();
    else if (event.key === 'Enter') void accept();
    // The right arrow key always opens the folder. Enter selects it if the user is asked for a folder.
    else if (event.key === 'ArrowRight' && marked?.isFolder) void go(marked.path);
    else if (event.key === 'Backspace') up.click();
    else return;
    event.preventDefault();
  });

  show(folder);
  const close = openModal(dialog, STYLES, () => finish([]));
  list.focus();
}

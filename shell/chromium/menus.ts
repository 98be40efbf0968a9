// Shows menus. The shell's script in the page draws context menus. A Chromium window has no menu bar for the
// application's menu, but the menu's shortcuts work, and Chromium handles the standard editing and zoom commands
// itself.
import type { AppWindow, MenuItem, MenuRole, Menus, Shortcut, Unsubscribe, View } from '../contract';
import type { MenuView } from '../wire';
import type { ChromiumView } from './views/view';
import type { ChromiumWindow } from './window';

const ROLE_LABELS: Partial<Record<MenuRole, string>> = {
  undo: 'Undo',
  redo: 'Redo',
  cut: 'Cut',
  copy: 'Copy',
  paste: 'Paste',
  selectAll: 'Select all',
  toggleFullScreen: 'Toggle full screen',
};

/** Not needed on macOS, where Chromium itself handles the usual shortcut. */
const FULL_SCREEN_KEY: Shortcut | undefined =
  process.platform === 'darwin' ? undefined : { key: 'F11', ctrlOrCmd: false, shift: false, alt: false };

export class ShellMenus implements Menus {
  private template: MenuItem[] = [];
  private windows = new Map<ChromiumWindow, Unsubscribe[]>();
  private lastId = 0;

  setApplicationMenu(template: MenuItem[]): void {
    this.template = template;
    for (const window of [...this.windows.keys()]) this.attach(window);
  }

  /** Enables the shortcuts of the application's menu in a window. */
  attach(window: ChromiumWindow): void {
    for (const stop of this.windows.get(window) ?? []) stop();
    const items = flatten(this.template);
    const stops = items.flatMap((item) => {
      const shortcut = item.shortcut ?? (item.role === 'toggleFullScreen' ? FULL_SCREEN_KEY : undefined);
      return shortcut && item.enabled !== false
        ? [window.page.watchShortcut(shortcut, false, () => act(window, item))]
        : [];
    });
    this.windows.set(window, stops);
    window.once('closed', () => this.windows.delete(window));
  }

  popup(window: AppWindow, template: MenuItem[], { x, y }: { x: number; y: number }, within?: View): void {
    const target = window as ChromiumWindow;
    if (target.isDestroyed() || template.length === 0) return;
    const id = ++this.lastId;
    target.page.own.set('menu-choice', (choice: { id: number; item: number | null }) => {
      const item = choice.id === id && choice.item !== null ? template[choice.item] : undefined;
      if (item) act(target, item, within as ChromiumView | undefined);
    });
    const view: MenuView = { id, x, y, items: template.map(describe) };
    target.page.sendOwn('menu', view);
  }
}

const flatten = (items: MenuItem[]): MenuItem[] => items.flatMap((item) => [item, ...flatten(item.submenu ?? [])]);

function describe(item: MenuItem): MenuView['items'][number] {
  if (item.type === 'separator') return { separator: true };
  const label = item.label ?? (item.role && ROLE_LABELS[item.role]) ?? '';
  return { label, enabled: item.enabled !== false, checked: item.checked === true };
}

function act(window: ChromiumWindow, { role, click }: MenuItem, view?: ChromiumView): void {
  if (role === 'toggleFullScreen') window.setFullScreen(!window.isFullScreen());
  else if (role) (view ?? window.page).edit(role);
  click?.();
}

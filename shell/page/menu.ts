// Draws context menus above everything else in the page. The page keeps its focus and its selection, because the
// commands in the menu apply to them.
import type { MenuView } from '../wire';
import { createOverlay } from './overlay';
import type { Port } from './port';

const STYLES = `
  .panel { position: fixed; inset: auto; min-width: 160px; max-width: 360px;
    max-height: calc(100vh - 16px); padding: 4px; overflow: auto; }
  .item { display: flex; align-items: center; height: 28px; padding: 0 10px; border-radius: 6px; white-space: nowrap; }
  .item > span { flex: 1; overflow: hidden; text-overflow: ellipsis; }
  .item[aria-checked=true] > span::before { content: '✓ '; }
  .item[aria-disabled=true] { opacity: .45; }
  .item.on { background: var(--selected, #80808029); }
  hr { height: 1px; margin: 4px 0; border: 0; background: var(--border, #80808040); }
`;

/** The minimum distance between the menu and the window's edge. */
const MARGIN = 8;

const POINTER_EVENTS = [
  'pointerdown',
  'pointermove',
  'pointerup',
  'mousedown',
  'mouseup',
  'click',
  'auxclick',
  'contextmenu',
  'wheel',
] as const;

export function drawMenu(port: Port): void {
  let open: { host: HTMLElement; items: HTMLElement[]; choose(index: number | null): void } | undefined;

  const close = () => open?.choose(null);
  const mark = (item: HTMLElement | undefined) => {
    for (const one of open?.items ?? []) one.classList.toggle('on', one === item);
    item?.scrollIntoView({ block: 'nearest' });
  };

  port.subscribe('#menu', (value) => {
    const menu = value as MenuView;
    close();
    const panel = document.createElement('div');
    panel.className = 'panel';
    panel.setAttribute('role', 'menu');
    // A popover is drawn above every dialog of the page.
    panel.popover = 'manual';
    panel.append(...menu.items.map(drawItem));
    const host = createOverlay(panel, STYLES);
    panel.showPopover();
    panel.style.left = `${beside(menu.x, panel.offsetWidth, innerWidth)}px`;
    panel.style.top = `${beside(menu.y, panel.offsetHeight, innerHeight)}px`;
    open = {
      host,
      items: [...panel.querySelectorAll<HTMLElement>('.item:not([aria-disabled=true])')],
      choose: (item) => {
        open = undefined;
        host.remove();
        port.send('#menu-choice', { id: menu.id, item });
      },
    };
  });

  const itemAt = ({ clientX: x, clientY: y }: MouseEvent) =>
    open?.items.find((item) => {
      const { left, right, top, bottom } = item.getBoundingClientRect();
      return x >= left && x < right && y >= top && y < bottom;
    });
  const choose = (item: HTMLElement | undefined) => {
    if (open && item) open.choose(Number(item.dataset.index));
  };

  // Handle these before the page, which would otherwise treat a click on the menu as one outside its own dialogs and
  // pop-ups.
  for (const type of POINTER_EVENTS) {
    window.addEventListener(
      type,
      (event) => {
        if (!open) return;
        if (!event.composedPath().includes(open.host)) {
          if (type === 'pointerdown' || type === 'wheel') close();
          return;
        }
        // Cancel `mousedown`, so that the page keeps its focus. Don't cancel `pointerdown`, because that would suppress
        // all mouse events.
        if (type !== 'wheel' && type !== 'pointerdown') event.preventDefault();
        event.stopImmediatePropagation();
        if (type === 'pointermove') mark(itemAt(event));
        // Not on `mouseup`, which also ends the press that opened the menu. If the hand had moved a little, that would
        // choose an item, such as “Cut”.
        if (type === 'click' || type === 'auxclick') choose(itemAt(event));
      },
      { capture: true, passive: false },
    );
  }
  window.addEventListener(
    'keydown',
    (event) => {
      if (!open) return;
      event.preventDefault();
      event.stopImmediatePropagation();
      const { items } = open;
      const at = items.findIndex((item) => item.classList.contains('on'));
      if (event.key === 'ArrowDown') mark(items[(at + 1) % items.length]);
      else if (event.key === 'ArrowUp') mark(items.at(at <= 0 ? -1 : at - 1));
      else if (event.key === 'Home') mark(items[0]);
      else if (event.key === 'End') mark(items.at(-1));
      else if (event.key === 'Enter' || event.key === ' ') choose(items[at]);
      else if (event.key === 'Escape' || event.key === 'Tab') close();
    },
    true,
  );
  window.addEventListener('blur', close);
  window.addEventListener('resize', close);
}

/** Returns where the menu begins along one axis: at the pointer, or so that it ends there. */
function beside(pointer: number, size: number, room: number): number {
  return pointer + size + MARGIN <= room ? pointer : Math.max(MARGIN, pointer - size);
}

function drawItem(item: MenuView['items'][number], index: number): HTMLElement {
  if (item.separator) return document.createElement('hr');
  const element = document.createElement('div');
  element.className = 'item';
  element.dataset.index = String(index);
  element.setAttribute('role', item.checked ? 'menuitemcheckbox' : 'menuitem');
  if (item.checked) element.setAttribute('aria-checked', 'true');
  if (!item.enabled) element.setAttribute('aria-disabled', 'true');
  const label = document.createElement('span');
  label.textContent = item.label;
  element.append(label);
  return element;
}

// The context menu of the application's window: editing in fields, copying a selection, a link, or the message or
// table cell under the pointer.
import { createLogger } from '@/main/core/logging';
import { openLink } from '@/main/core/openLink';
import { COPY_ROOT_ATTR, MESSAGE_ROW_ATTR } from '@/shared/constants/app';
import { isSafeExternalUrl } from '@/shared/utils/externalUrl';
import type { AppWindow, ContextMenuRequest, MenuItem, Shell } from '@/shell/contract';

const log = createLogger('contextMenu');

/** The text of the message, or else of the table cell, at a point of the page. */
const probeScript = (x: number, y: number) => `(() => {
  const hit = document.elementFromPoint(${x}, ${y});
  const row = hit?.closest('[${MESSAGE_ROW_ATTR}]');
  const cell = hit?.closest('td, th');
  const text = row
    ? (row.querySelector('[${COPY_ROOT_ATTR}]') ?? row).innerText
    : cell?.closest('[data-testid$="-grid"]') ? cell.textContent : '';
  return text.trim();
})()`;

/** A link of a conversation to a file: the page's address before its path would make nonsense of it. */
async function pathOfFileLink({ page }: AppWindow, x: number, y: number): Promise<string | null> {
  const script = `document.elementFromPoint(${x}, ${y})?.closest('a')?.getAttribute('href')`;
  const path = await page.evaluate(script).catch(() => null);
  return typeof path === 'string' ? path : null;
}

async function probeHit({ page }: AppWindow, x: number, y: number): Promise<string | null> {
  try {
    const text = await page.evaluate(probeScript(x, y));
    return typeof text === 'string' && text ? text : null;
  } catch {
    // A page that can't be asked has nothing to offer.
    return null;
  }
}

export function attachContextMenu(window: AppWindow, shell: Shell): void {
  const copyItem = (text: string, label = 'Copy'): MenuItem => ({
    label,
    click: () => void shell.clipboard.writeText(text).catch((error: unknown) => log.warn('copy failed', error)),
  });

  const openItem = (href: string): MenuItem => ({
    label: 'Open hyperlink',
    click: () => {
      openLink(shell.system, href).catch((error: unknown) => log.warn('contextMenu: openExternal failed', error));
    },
  });

  const linkTemplate = (href: string): MenuItem[] => [
    ...(isSafeExternalUrl(href) ? [openItem(href)] : []),
    copyItem(href, 'Copy link'),
  ];

  const editableTemplate = ({ editFlags, linkUrl }: ContextMenuRequest): MenuItem[] => [
    { role: 'cut', enabled: editFlags.canCut },
    { role: 'copy', enabled: editFlags.canCopy },
    { role: 'paste', enabled: editFlags.canPaste },
    { type: 'separator' },
    { role: 'selectAll', enabled: editFlags.canSelectAll },
    ...(linkUrl ? [{ type: 'separator' as const }, ...linkTemplate(linkUrl)] : []),
  ];

  async function contentTemplate(
    { selectionText, linkUrl: address, pageUrl }: ContextMenuRequest,
    x: number,
    y: number,
  ): Promise<MenuItem[]> {
    const staysHere = address !== '' && address.startsWith(new URL('/', pageUrl).href);
    const linkUrl = (staysHere && (await pathOfFileLink(window, x, y))) || address;
    const items: MenuItem[] = selectionText ? [copyItem(selectionText)] : [];
    if (linkUrl)
      return [...items, ...(items.length > 0 ? [{ type: 'separator' as const }] : []), ...linkTemplate(linkUrl)];
    if (selectionText) return items;
    const text = await probeHit(window, x, y);
    return text ? [copyItem(text)] : [];
  }

  async function handleContextMenu(request: ContextMenuRequest): Promise<void> {
    const [x, y] = [Math.round(request.x), Math.round(request.y)];
    const template = request.isEditable ? editableTemplate(request) : await contentTemplate(request, x, y);
    if (template.length > 0 && !window.isDestroyed()) shell.menus.popup(window, template, { x, y });
  }

  window.page.on('context-menu', (request) => {
    handleContextMenu(request).catch((error: unknown) => log.warn('contextMenu: failed to build menu', error));
  });
}

// The context menu of the application's window: editing in fields, copying a selection, a link, or the message or table
// cell under the pointer, and adding a previewed file to the chat.
import { z } from 'zod';
import type { Emit } from '@/bridge/events';
import { createLogger } from '@/main/core/logging';
import { COPY_ROOT_ATTR, COPY_TO_CHAT_ATTR, MESSAGE_ROW_ATTR } from '@/shared/constants/app';
import type { AppWindow, ContextMenuRequest, MenuItem, Shell } from '@/shell/contract';
import { copyItem, editableTemplate, joinGroups, linkTemplate } from './menuItems';

const log = createLogger('contextMenu');

const hitSchema = z.object({
  /** The text of the message or, outside messages, of the table cell. */
  text: z.string(),
  /** As written in the page: for a link to a file, the resolved address would contain the page's own address. */
  href: z.string().nullable(),
  copyToChatId: z.string().nullable(),
  /** Whether the whole selection is inside the region that can be copied to the chat. */
  selectionInside: z.boolean(),
});
type Hit = z.output<typeof hitSchema>;

const NOTHING_HIT: Hit = { text: '', href: null, copyToChatId: null, selectionInside: false };

const probeScript = (x: number, y: number) => `(() => {
  const hit = document.elementFromPoint(${x}, ${y});
  const area = hit?.closest('[${COPY_TO_CHAT_ATTR}]');
  const row = hit?.closest('[${MESSAGE_ROW_ATTR}]');
  const cell = hit?.closest('td, th');
  const text = row
    ? (row.querySelector('[${COPY_ROOT_ATTR}]') ?? row).innerText
    : cell?.closest('[data-testid$="-grid"]') ? cell.textContent : '';
  // This range includes the edges of the area, where the selection begins and ends after Ctrl+A.
  const around = document.createRange();
  if (area) around.selectNode(area);
  const selected = getSelection().rangeCount ? getSelection().getRangeAt(0) : around;
  const startsInside = around.isPointInRange(selected.startContainer, selected.startOffset);
  // After a triple click on the last paragraph, the selection ends at the beginning of what follows the area.
  const endsInside = selected.endOffset === 0 || around.isPointInRange(selected.endContainer, selected.endOffset);
  return {
    text: text.trim(),
    href: hit?.closest('a')?.getAttribute('href') ?? null,
    copyToChatId: area?.getAttribute('${COPY_TO_CHAT_ATTR}') || null,
    selectionInside: !!area && startsInside && endsInside,
  };
})()`;

/** Finds out what is at a point of the page. If the page doesn't answer, the result is empty. */
async function probeHit({ page }: AppWindow, x: number, y: number): Promise<Hit> {
  const answer = await page.evaluate(probeScript(x, y)).catch(() => null);
  return hitSchema.safeParse(answer).data ?? NOTHING_HIT;
}

export function attachContextMenu(window: AppWindow, shell: Shell, emit: Emit): void {
  const copyToChatItem = (contextId: string, selectionText: string | null): MenuItem => ({
    label: 'Copy to chat',
    click: () => emit({ type: 'copyToChat', selectionText, contextId }),
  });

  async function contentTemplate(request: ContextMenuRequest, x: number, y: number): Promise<MenuItem[]> {
    const { selectionText, linkUrl: address, pageUrl } = request;
    const { text, href, copyToChatId, selectionInside } = await probeHit(window, x, y);
    const staysHere = address !== '' && address.startsWith(new URL('/', pageUrl).href);
    const linkUrl = (staysHere && href) || address;
    // The page does the copying itself, because only then does it provide the complete text of a conversation.
    const items: MenuItem[] = selectionText ? [{ role: 'copy' }] : [];
    if (copyToChatId) items.push(copyToChatItem(copyToChatId, (selectionInside && selectionText) || null));
    if (linkUrl) return joinGroups(items, linkTemplate(shell, linkUrl));
    if (!selectionText && text) items.push(copyItem(shell, text));
    return items;
  }

  async function handleContextMenu(request: ContextMenuRequest): Promise<void> {
    const [x, y] = [Math.round(request.x), Math.round(request.y)];
    const template = request.isEditable ? editableTemplate(shell, request) : await contentTemplate(request, x, y);
    if (template.length > 0 && !window.isDestroyed()) shell.menus.popup(window, template, { x, y });
  }

  window.page.on('context-menu', (request) => {
    handleContextMenu(request).catch((error: unknown) => log.warn('contextMenu: failed to build menu', error));
  });
}

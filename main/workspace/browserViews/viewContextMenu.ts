// The context menu of an embedded browser view.
import { createLogger } from '@/main/core/logging';
import { VEXEL_FILE_SCHEME } from '@/shared/constants/schemes';
import { isSafeExternalUrl } from '@/shared/utils/externalUrl';
import type { AppWindow, ContextMenuRequest, MenuItem, Shell, View } from '@/shell/contract';
import { copyItem, editableTemplate, joinGroups, linkTemplate, type MenuDesktop } from '../menuItems';

const log = createLogger('contextMenu');

export function attachViewContextMenu(view: View, win: AppWindow, shell: MenuDesktop & Pick<Shell, 'menus'>): void {
  view.on('context-menu', (request) => {
    try {
      const template = buildViewTemplate(view, request, shell);
      if (!win.isDestroyed()) shell.menus.popup(win, template, { x: request.x, y: request.y }, view);
    } catch (error) {
      log.warn('contextMenu: view menu build failed', error);
    }
  });
}

function buildViewTemplate(view: View, request: ContextMenuRequest, desktop: MenuDesktop): MenuItem[] {
  const { isEditable, selectionText, linkUrl, pageUrl } = request;
  if (isEditable) return editableTemplate(desktop, request);
  if (!selectionText && !linkUrl) return pageItems(view, pageUrl, desktop);
  return joinGroups(
    selectionText ? [copyItem(desktop, selectionText)] : [],
    linkUrl ? viewLinkItems(view, linkUrl, desktop) : [],
  );
}

/** Links to other files of the session only open in the view, because the system doesn't know their scheme. */
const viewLinkItems = (view: View, href: string, desktop: MenuDesktop): MenuItem[] =>
  href.startsWith(`${VEXEL_FILE_SCHEME}://`)
    ? [{ label: 'Open hyperlink', click: () => view.load(href) }, copyItem(desktop, href, 'Copy link')]
    : linkTemplate(desktop, href);

const pageItems = (view: View, pageUrl: string, desktop: MenuDesktop): MenuItem[] =>
  joinGroups(
    [
      ...(view.canGoBack() ? [{ label: 'Back', click: () => view.goBack() }] : []),
      { label: 'Reload', click: () => view.reload() },
    ],
    isSafeExternalUrl(pageUrl) ? [copyItem(desktop, pageUrl, 'Copy page URL')] : [],
  );

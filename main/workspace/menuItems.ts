// Shared items for the context menus of the window and the embedded browser views.
import { createLogger } from '@/main/core/logging';
import { openLink } from '@/main/core/openLink';
import { isSafeExternalUrl } from '@/shared/utils/externalUrl';
import type { ContextMenuRequest, MenuItem, Shell } from '@/shell/contract';

const log = createLogger('contextMenu');

/** The parts of the desktop that the items use. */
export type MenuDesktop = Pick<Shell, 'clipboard' | 'system'>;

/** Joins groups of items into one menu, with a separator between them. Groups may be empty. */
export const joinGroups = (...groups: MenuItem[][]): MenuItem[] =>
  groups
    .filter((items) => items.length > 0)
    .flatMap((items, at) => (at > 0 ? [{ type: 'separator' }, ...items] : items));

export const copyItem = ({ clipboard }: MenuDesktop, text: string, label = 'Copy'): MenuItem => ({
  label,
  click: () => void clipboard.writeText(text).catch((error: unknown) => log.warn('copy failed', error)),
});

const openItem = ({ system }: MenuDesktop, href: string): MenuItem => ({
  label: 'Open hyperlink',
  click: () => {
    openLink(system, href).catch((error: unknown) => log.warn('contextMenu: openExternal failed', error));
  },
});

export const linkTemplate = (desktop: MenuDesktop, href: string): MenuItem[] => [
  ...(isSafeExternalUrl(href) ? [openItem(desktop, href)] : []),
  copyItem(desktop, href, 'Copy link'),
];

export const editableTemplate = (desktop: MenuDesktop, { editFlags, linkUrl }: ContextMenuRequest): MenuItem[] =>
  joinGroups(
    [
      { role: 'cut', enabled: editFlags.canCut },
      { role: 'copy', enabled: editFlags.canCopy },
      { role: 'paste', enabled: editFlags.canPaste },
    ],
    [{ role: 'selectAll', enabled: editFlags.canSelectAll }],
    linkUrl ? linkTemplate(desktop, linkUrl) : [],
  );

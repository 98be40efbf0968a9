import { expect, it } from 'vitest';
import type { MainEvent } from '@/bridge/events';
import type { ContextMenuRequest, MenuItem, Shell } from '@/shell/contract';
import { fakeWindow } from '@/test/support/fakeWindow';
import { attachContextMenu } from './contextMenu';

const nothingHit = { text: '', href: null, copyToChatId: null, selectionInside: false };

/** Returns the window's menu for a request at a point where the page finds `hit`. */
async function menuFor(request: Partial<ContextMenuRequest>, hit: object | null) {
  const menus: MenuItem[][] = [];
  const events: MainEvent[] = [];
  const evaluate = async () => {
    if (!hit) throw new Error('the page is gone');
    return { ...nothingHit, ...hit };
  };
  const window = fakeWindow({ isDestroyed: () => false }, { evaluate });
  const shell = { menus: { popup: (_window: unknown, items: MenuItem[]) => menus.push(items) } } as unknown as Shell;
  attachContextMenu(window, shell, (event) => events.push(event));
  window.page.raise('context-menu', {
    ...{ x: 1.4, y: 2, isEditable: false, selectionText: '', linkUrl: '', pageUrl: 'vexel://app/index.html' },
    editFlags: { canCut: false, canCopy: true, canPaste: true, canSelectAll: true },
    ...request,
  });
  // Everything that the menu waits for is already resolved.
  await new Promise(setImmediate);
  const items = menus.flat();
  return { events, items, labels: items.map(({ label, role, type }) => label ?? role ?? type) };
}

it.each<[string, Partial<ContextMenuRequest>, object | null, string[]]>([
  ['an empty spot', {}, {}, []],
  ['a page that does not answer', { selectionText: 'a' }, null, ['copy']],
  ['a message', {}, { text: 'Hello' }, ['Copy']],
  ['a preview', {}, { text: 'cell', copyToChatId: 'p' }, ['Copy to chat', 'Copy']],
  [
    'a selected link in a preview',
    { selectionText: 'a', linkUrl: 'https://a.example/' },
    { text: 'cell', copyToChatId: 'p' },
    ['copy', 'Copy to chat', 'separator', 'Open hyperlink', 'Copy link'],
  ],
  ['a link that must not be opened', { linkUrl: 'custom:x' }, { text: 'Hello' }, ['Copy link']],
  [
    'a link in a field',
    { isEditable: true, linkUrl: 'https://a.example/' },
    {},
    ['cut', 'copy', 'paste', 'separator', 'selectAll', 'separator', 'Open hyperlink', 'Copy link'],
  ],
])('offers the right items for %s', async (_name, request, hit, labels) => {
  expect((await menuFor(request, hit)).labels).toEqual(labels);
});

it('quotes a selection to the chat only if all of it is in the preview', async () => {
  for (const selectionInside of [true, false]) {
    const { events, items } = await menuFor({ selectionText: 'said' }, { copyToChatId: 'p', selectionInside });
    items.find(({ label }) => label === 'Copy to chat')!.click!();
    expect(events).toEqual([{ type: 'copyToChat', contextId: 'p', selectionText: selectionInside ? 'said' : null }]);
  }
});

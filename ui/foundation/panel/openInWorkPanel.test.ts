import { expect, it } from 'vitest';
import { openInWorkPanel } from './openInWorkPanel';
import { createWorkPanelStore } from './workPanelStore';

it.each([
  ['site/index.HTML', {}, 'html:site/index.HTML'],
  // Line numbers refer to the source text.
  ['site/index.html', { range: { start: 3 } }, 'file:site/index.html'],
  // Embedded views can't load anything outside the session's folder.
  ['/elsewhere/index.html', {}, 'file:/elsewhere/index.html'],
])('opens %s %o as %s', (path, options, tabId) => {
  const store = createWorkPanelStore({ initiallyCollapsed: true });
  openInWorkPanel(store.getState(), 's', path, options);
  expect([store.getState().getTabs('s').activeTabId, store.getState().isCollapsed('s')]).toEqual([tabId, false]);
});

// The tabs of a session's work panel: what one is, how it is named and how it is stored.
import type { z } from 'zod';
import type { workPanelSessionTabsSchema, workPanelTabInstanceSchema } from '@/shared/types/uiState';
import { fileBaseName } from '@/shared/utils/filePaths';

export type StoredTab = z.infer<typeof workPanelTabInstanceSchema>;
export type StoredTabs = z.infer<typeof workPanelSessionTabsSchema>;
export type StoredTabsBySession = Record<string, StoredTabs>;

/** Subagents have tabs of their own above the conversation. */
export type WorkTabKind = Exclude<StoredTab['kind'], 'subagent'>;

export interface WorkTabInstance {
  /** Unique among the session's tabs. */
  id: string;
  kind: WorkTabKind;
  /** Of a file: relative to the session's folder, or absolute outside of it. */
  path?: string;
  /** The next file that is only looked at takes this tab's place. */
  preview?: true;
  /** Of a browser tab. */
  url?: string;
  /** The file that a browser tab previews. */
  sourcePath?: string;
  viewMode?: 'rendered' | 'source';
  /** The page's, as the browser last told it. */
  title?: string;
}

export interface WorkPanelSessionTabs {
  /** In the order of the strip. */
  instances: readonly WorkTabInstance[];
  /** Empty for none. */
  activeTabId: string;
  /** The session got its first tabs; one that the user closed does not come back. */
  seeded: boolean;
  /** Present only where it differs from what holds in the mode. */
  collapsed?: boolean;
}

export const CHANGES_TAB_ID = 'changes';
export const CHANGES_TAB: WorkTabInstance = { id: CHANGES_TAB_ID, kind: 'changes' };

/** Given for every session without tabs, so that a selector gets the same object each time. */
export const NO_TABS: WorkPanelSessionTabs = Object.freeze({ instances: [], activeTabId: '', seeded: false });

export const fileTabId = (path: string): string => `file:${path}`;

/** From 1; 0 for a tab that is not numbered. */
const tabNumber = ({ id, kind }: WorkTabInstance): number =>
  id.startsWith(`${kind}-`) ? Number(/^\d+$/.exec(id.slice(kind.length + 1))?.[0] ?? 0) : 0;

/** A number is used again only from the top, so that a closed tab's name does not come back on another one. */
export function nextTabId(instances: readonly WorkTabInstance[], kind: WorkTabKind): string {
  const numbers = instances.filter((tab) => tab.kind === kind).map(tabNumber);
  return `${kind}-${Math.max(0, ...numbers) + 1}`;
}

export function workTabLabel(tab: WorkTabInstance): string {
  const numbered = (label: string) => (tabNumber(tab) > 1 ? `${label} #${tabNumber(tab)}` : label);
  switch (tab.kind) {
    case 'changes':
      return 'Changes';
    case 'file':
      return fileBaseName(tab.path ?? '');
    case 'terminal':
      return numbered('Terminal');
    case 'remote-terminal':
      return numbered('Terminal (remote)');
    case 'browser': {
      const host = tab.url && URL.canParse(tab.url) ? new URL(tab.url).host : '';
      return (tab.sourcePath && fileBaseName(tab.sourcePath)) || tab.title || host || 'Browser';
    }
  }
}

/** What a session's panel shows. A session that runs elsewhere has no files here; its tabs for them stay stored. */
export function visibleWorkTabs(tabs: WorkPanelSessionTabs, remote: boolean): WorkPanelSessionTabs {
  if (!remote) return tabs;
  const instances = tabs.instances.filter(({ kind }) => kind !== 'changes' && kind !== 'file');
  const isShown = instances.some(({ id }) => id === tabs.activeTabId);
  return { ...tabs, instances, activeTabId: isShown ? tabs.activeTabId : (instances[0]?.id ?? '') };
}

/** The tabs without one of them. Its right neighbour takes the focus that it had, else its left one. */
export function withoutTab<T extends { instances: readonly { id: string }[]; activeTabId: string }>(
  tabs: T,
  tabId: string,
): T {
  const index = tabs.instances.findIndex(({ id }) => id === tabId);
  if (index < 0) return tabs;
  const instances = tabs.instances.toSpliced(index, 1);
  const next = instances[index] ?? instances.at(-1);
  return { ...tabs, instances, activeTabId: tabs.activeTabId === tabId ? (next?.id ?? '') : tabs.activeTabId };
}

/** What is written of a tab: how it was looked at is not. */
export const toStoredTab = ({ id, kind, path, url, sourcePath }: WorkTabInstance): StoredTab => ({
  id,
  kind,
  ...(kind === 'file' && path !== undefined && { path }),
  ...(url !== undefined && { url }),
  ...(url !== undefined && sourcePath !== undefined && { sourcePath }),
});

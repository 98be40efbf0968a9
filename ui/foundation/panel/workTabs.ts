// The tabs of a session's work panel: their types, their names and how they are stored.
import type { z } from 'zod';
import type { workPanelSessionTabsSchema, workPanelTabInstanceSchema } from '@/shared/types/uiState';
import { fileBaseName } from '@/shared/utils/filePaths';

export type StoredTab = z.infer<typeof workPanelTabInstanceSchema>;
export type StoredTabs = z.infer<typeof workPanelSessionTabsSchema>;
export type StoredTabsBySession = Record<string, StoredTabs>;

/** Subagents have their own tabs above the conversation. */
export type WorkTabKind = Exclude<StoredTab['kind'], 'subagent'>;

/** What is stored about a tab, and what is known only while it is open. */
export interface WorkTabInstance extends Omit<StoredTab, 'kind' | 'subagentId' | 'subagentTitle' | 'sessionFile'> {
  kind: WorkTabKind;
  /** The next previewed file replaces this tab. */
  preview?: true;
  viewMode?: 'rendered' | 'source';
  /** The page's title, as last reported by the browser. */
  title?: string;
}

export interface WorkPanelSessionTabs {
  /** In the order of the strip. */
  instances: readonly WorkTabInstance[];
  /** Empty if no tab is active. */
  activeTabId: string;
  /** The session has received its first tabs. If the user closes one, it doesn't come back. */
  seeded: boolean;
  /** Only set if it differs from the mode's default. */
  collapsed?: boolean;
}

export const CHANGES_TAB_ID = 'changes';
export const CHANGES_TAB: WorkTabInstance = { id: CHANGES_TAB_ID, kind: 'changes' };

/** Returned for every session without tabs, so that selectors always get the same object. */
export const NO_TABS: WorkPanelSessionTabs = Object.freeze({ instances: [], activeTabId: '', seeded: false });

export const fileTabId = (path: string): string => `file:${path}`;

/** Numbers start at 1. Returns 0 for a tab without a number. */
const tabNumber = ({ id, kind }: WorkTabInstance): number =>
  id.startsWith(`${kind}-`) ? Number(/^\d+$/.exec(id.slice(kind.length + 1))?.[0] ?? 0) : 0;

/** One higher than the highest number in use, so that a new tab usually doesn't get the name of a closed one. */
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

/**
 * The tabs that a session's panel shows. A session that runs elsewhere has no local files, so tabs for them are hidden
 * but stay stored.
 */
export function visibleWorkTabs(tabs: WorkPanelSessionTabs, remote: boolean): WorkPanelSessionTabs {
  if (!remote) return tabs;
  const instances = tabs.instances.filter(({ kind }) => kind !== 'changes' && kind !== 'file');
  const isShown = instances.some(({ id }) => id === tabs.activeTabId);
  return { ...tabs, instances, activeTabId: isShown ? tabs.activeTabId : (instances[0]?.id ?? '') };
}

/**
 * Returns the tabs without the given one. If it was active, its right neighbour becomes active, or else its left one.
 */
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

/** Names only what isn't stored, so that a new field is stored unless it is added here. */
export const toStoredTab = ({
  preview: _preview,
  viewMode: _viewMode,
  title: _title,
  ...stored
}: WorkTabInstance): StoredTab => stored;

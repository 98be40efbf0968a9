// The menu of the "+" beside the tabs: files that the agent has created, other kinds of tabs, and any file on the disk.
import { FolderOpen, Search } from 'lucide-react';
import { useEffectEvent, useLayoutEffect, useMemo, useRef, useState, type KeyboardEvent } from 'react';
import { artifactIconFor } from '@/ui/components/workspace/artifactIcon';
import { ipc } from '@/ui/foundation/ipc';
import { DropdownMenuItem, DropdownMenuLabel, DropdownMenuSeparator } from '@/ui/foundation/kit/DropdownMenu';
import { openPickedPath } from '@/ui/foundation/panel/openInWorkPanel';
import type { WorkPanelStore } from '@/ui/foundation/panel/workPanelStore';
import { useWorkPanelStore, useWorkPanelStoreApi } from '@/ui/foundation/panel/workPanelStores';
import { workTabLabel, type WorkTabKind } from '@/ui/foundation/panel/workTabs';
import { useSessionStore } from '@/ui/foundation/session/modeSession';
import { USER_CONTENT } from '@/ui/foundation/telemetry/capture/testIds';
import { agentProducedFiles } from './agentProducedFiles';
import { TAB_ICONS } from './tabKinds';

export interface WorkPanelAddFileMenuProps {
  /** The session under which the panel keeps its tabs. */
  tabKey: string;
  cwd: string | null;
  /** The session runs on another machine, so the files on this one aren't its own. */
  isRemote: boolean;
  /** Called with the id of the tab that the user has opened, except if the tab shows a file. */
  onOpen(tabId: string): void;
  /** Called with the function that opens the file dialog. */
  onBrowse(browse: () => void): void;
}

/** The sessions with an open file dialog. Each can only have one at a time. */
const browseBusyTabs = new Set<string>();

async function browseFiles(store: WorkPanelStore, tabKey: string, cwd: string | null): Promise<void> {
  if (browseBusyTabs.has(tabKey)) return;
  browseBusyTabs.add(tabKey);
  try {
    for (const path of await ipc.pickFiles(cwd ?? undefined)) openPickedPath(store.getState(), tabKey, cwd, path);
  } catch {
    // Treat this as if the user had cancelled the dialog.
  } finally {
    browseBusyTabs.delete(tabKey);
  }
}

function useProducedFiles(tabKey: string, query: string) {
  const timeline = useSessionStore(({ sessions }) => sessions[tabKey]?.timeline);
  const artifacts = useSessionStore(({ sessions }) => sessions[tabKey]?.artifacts);
  return useMemo(() => {
    if (!timeline || !artifacts) return [];
    if (!query) return agentProducedFiles({ timeline, artifacts });
    return agentProducedFiles({ timeline, artifacts }, Infinity).filter(({ label }) =>
      label.toLowerCase().includes(query),
    );
  }, [timeline, artifacts, query]);
}

function InstanceRows({ tabKey, isRemote, onOpen }: Omit<WorkPanelAddFileMenuProps, 'cwd' | 'onBrowse'>) {
  const { changesTab, availableInstanceKinds, openChangesTab, openTab } = useWorkPanelStore((state) => state);
  const kinds: WorkTabKind[] = availableInstanceKinds.filter((kind) => kind !== 'remote-terminal' || isRemote);
  if (changesTab && !isRemote) kinds.unshift('changes');
  /** It can only take the focus once the menu has disappeared, and then immediately, because the user may be typing. */
  const opened = useRef<string>(undefined);
  const reportOpened = useEffectEvent(() => opened.current && onOpen(opened.current));
  useLayoutEffect(() => () => void reportOpened(), []);
  return kinds.map((kind) => {
    const Icon = TAB_ICONS[kind];
    return (
      <DropdownMenuItem
        key={kind}
        onSelect={() => (opened.current = kind === 'changes' ? openChangesTab(tabKey) : openTab(tabKey, kind))}
      >
        <Icon />
        {workTabLabel({ id: kind, kind })}
      </DropdownMenuItem>
    );
  });
}

const firstMenuRow = (menu: Element): HTMLElement | null =>
  menu.querySelector('[role="menuitem"]:not([data-disabled])');

export function WorkPanelAddFileMenu({ tabKey, cwd, isRemote, onOpen, onBrowse }: WorkPanelAddFileMenuProps) {
  const store = useWorkPanelStoreApi();
  const searchRef = useRef<HTMLInputElement>(null);
  const [text, setText] = useState('');
  const query = text.trim().toLowerCase();
  const files = useProducedFiles(tabKey, query);
  if (isRemote) return <InstanceRows tabKey={tabKey} isRemote onOpen={onOpen} />;

  const onKeyDownCapture = (event: KeyboardEvent) => {
    const { key, target, currentTarget } = event;
    if (target === searchRef.current) {
      // The menu handles these keys. It keeps Tab from moving the focus to the page behind it.
      if (key === 'Escape' || key === 'ArrowUp' || key === 'Tab') return;
      // Otherwise the menu would search for an entry that begins with the typed text.
      event.stopPropagation();
      if (key !== 'ArrowDown') return;
      firstMenuRow(currentTarget)?.focus();
    } else {
      if (key !== 'ArrowUp' || target !== firstMenuRow(currentTarget)) return;
      event.stopPropagation();
      searchRef.current?.focus();
    }
    event.preventDefault();
  };

  return (
    <div onKeyDownCapture={onKeyDownCapture}>
      <label className="flex h-7 items-center gap-2 px-2">
        <Search className="text-muted-foreground" />
        <input
          ref={searchRef}
          autoFocus
          value={text}
          onChange={(event) => setText(event.target.value)}
          placeholder="Search"
          aria-label="Search"
          className="min-w-0 flex-1 bg-transparent outline-none"
        />
      </label>
      {/* If there is nothing between two separators, one of them is hidden. */}
      <div role="menu" className="[&>[role=separator]+[role=separator]]:hidden">
        <DropdownMenuSeparator />
        {(files.length > 0 || query) && (
          <div {...USER_CONTENT} className="max-h-60 overflow-y-auto">
            {(files.length === 0 || !query) && (
              <DropdownMenuLabel>{query ? 'No files match' : 'Recent'}</DropdownMenuLabel>
            )}
            {files.map(({ id, label, path }) => (
              <DropdownMenuItem
                key={id}
                title={label}
                onSelect={() => store && openPickedPath(store.getState(), tabKey, cwd, path)}
              >
                {artifactIconFor(label)}
                <span className="truncate">{label}</span>
              </DropdownMenuItem>
            ))}
          </div>
        )}
        <DropdownMenuSeparator />
        <InstanceRows tabKey={tabKey} isRemote={false} onOpen={onOpen} />
        <DropdownMenuSeparator />
        <DropdownMenuItem onSelect={() => store && onBrowse(() => void browseFiles(store, tabKey, cwd))}>
          <FolderOpen />
          Browse files…
        </DropdownMenuItem>
      </div>
    </div>
  );
}

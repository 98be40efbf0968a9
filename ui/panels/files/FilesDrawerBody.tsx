// The content of the files drawer and of the dock: the tree of the session's folder or, while the Changes tab is
// active, the list of changed files.
import { Pin, PinOff } from 'lucide-react';
import { useCallback } from 'react';
import type { SessionMeta } from '@/shared/types/session';
import { useWorktreeCwd } from '@/ui/components/workspace/useWorktreeCwd';
import { IconButton } from '@/ui/foundation/kit/IconButton';
import { PaneNotice } from '@/ui/foundation/kit/PaneNotice';
import { swapToggle } from '@/ui/foundation/kit/swapToggle';
import { useWorkPanelExplorerStore } from '@/ui/foundation/panel/explorerStore';
import { openAsTab } from '@/ui/foundation/panel/openInWorkPanel';
import { useWorkPanelStore, useWorkPanelStoreApi } from '@/ui/foundation/panel/workPanelStores';
import { ChangesPanelList, type ChangesPanelListProps } from '../changes/ChangesPanelList';
import { FileTreeView } from './FileTreeView';

function FilesPinButton({ sessionId, dockFits }: Pick<FilesDrawerBodyProps, 'sessionId' | 'dockFits'>) {
  const isPinned = useWorkPanelStore((state) => state.filesSidebarPinned[sessionId] ?? false);
  const toggle = useWorkPanelStore((state) => state.toggleFilesSidebarPinned);
  return (
    <IconButton
      label={isPinned ? 'Unpin files panel (show as overlay)' : 'Pin files panel (dock on the right)'}
      icon={isPinned ? <PinOff /> : <Pin />}
      withTooltip={false}
      aria-pressed={isPinned}
      disabled={!dockFits}
      data-files-pin=""
      onClick={(event) => swapToggle(event, 'data-files-pin', () => toggle(sessionId))}
      className="size-7 p-0 aria-pressed:bg-selected aria-pressed:text-foreground"
    />
  );
}

export interface FilesDrawerBodyProps {
  session: SessionMeta;
  sessionId: string;
  /** If there isn't enough space for the dock, the drawer floats even if it is pinned. */
  dockFits: boolean;
}

function FilesOrChanges({ sessionId, cwd, baseRef }: ChangesPanelListProps) {
  const activeTab = useWorkPanelStore((state) => {
    const { instances, activeTabId } = state.getTabs(sessionId);
    return instances.find(({ id }) => id === activeTabId);
  });
  const panel = useWorkPanelStoreApi();
  const selected = useWorkPanelExplorerStore((state) => state.selectedFilePath[sessionId]);
  const isDirSelected = useWorkPanelExplorerStore((state) => state.selectedFileKind[sessionId] === 'dir');

  const select = useCallback(
    (path: string) => useWorkPanelExplorerStore.getState().setSelectedFilePath(sessionId, path),
    [sessionId],
  );
  const open = useCallback(
    (path: string, mode: 'preview' | 'pinned') => panel && openAsTab(panel.getState(), sessionId, path, mode),
    [panel, sessionId],
  );

  if (activeTab?.kind === 'changes' && !isDirSelected)
    return <ChangesPanelList sessionId={sessionId} cwd={cwd} baseRef={baseRef} />;
  return (
    <FileTreeView
      key={`${sessionId}:${cwd}`}
      cwd={cwd}
      sessionId={sessionId}
      selectedPath={isDirSelected ? selected : (activeTab?.path ?? selected)}
      onSelect={select}
      onOpen={open}
    />
  );
}

export function FilesDrawerBody({ session, sessionId, dockFits }: FilesDrawerBodyProps) {
  const { cwd, loading } = useWorktreeCwd(session);
  return (
    <>
      <div className="flex h-9 shrink-0 items-center justify-end px-1.5">
        <FilesPinButton sessionId={sessionId} dockFits={dockFits} />
      </div>
      {cwd ? (
        <FilesOrChanges sessionId={sessionId} cwd={cwd} baseRef={session.baseRef} />
      ) : (
        <PaneNotice isDelayed={loading}>
          {loading ? 'Loading…' : 'No repo root — start a conversation in this session first'}
        </PaneNotice>
      )}
    </>
  );
}

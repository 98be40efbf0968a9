// The panel beside a conversation: its tabs, and the content of the active one.
import { useEffect, useMemo, useRef, useState, type ReactElement, type ReactNode } from 'react';
import { isRemoteSession, type SessionMeta } from '@/shared/types/session';
import { terminalPtyKey } from '@/shared/utils/ptyKeys';
import { useGitStatus } from '@/ui/components/workspace/gitQueries';
import { useWorktreeCwd } from '@/ui/components/workspace/useWorktreeCwd';
import { PaneNotice } from '@/ui/foundation/kit/PaneNotice';
import { cn } from '@/ui/foundation/kit/cn';
import { hydrateWorkPanelTabs, useWorkPanelStore } from '@/ui/foundation/panel/workPanelStores';
import { visibleWorkTabs, workTabLabel, type WorkTabInstance } from '@/ui/foundation/panel/workTabs';
import { useSessionStore } from '@/ui/foundation/session/modeSession';
import { USER_CONTENT } from '@/ui/foundation/telemetry/capture/testIds';
import { BrowserPanel } from './browser/BrowserPanel';
import { ChangesView } from './changes/ChangesView';
import { WorkPanelCollapseButton } from './collapseButtons';
import { useDockFits } from './files/useFilesDrawer';
import { FilesDock } from './files/FilesDock';
import { FilesOverlay } from './files/FilesOverlay';
import { usePaneKeys } from './usePaneKeys';
import { terminalTargetForKind, workTabEmptyMessage } from './tabs/tabKinds';
import { WorkPanelTabs } from './tabs/WorkPanelTabs';
import { TerminalTab } from './terminal/TerminalTab';
import { FileTab } from './viewer/FileTab';

export interface WorkPanelProps {
  session: SessionMeta;
  sessionId: string;
  /** The prefix of the keys under which widths are stored. */
  storageKeyPrefix: string;
}

/** Gives the session its first tabs once it is known whether its folder is a git repository. */
function useSeededTabs(tabKey: string, isRemote: boolean, isRepo: boolean | null): void {
  const seedTabs = useWorkPanelStore((state) => state.seedTabs);
  const hasLogged = useRef(false);
  useEffect(() => {
    if (isRemote && !hasLogged.current) {
      hasLogged.current = true;
      console.debug('[WorkPanel] skipped remote repo watchers');
    }
    const open = isRemote ? false : isRepo;
    if (open === null) return;
    let isGone = false;
    // Load the stored tabs first. Otherwise, the initial tabs would replace those that the session already had.
    void hydrateWorkPanelTabs().then(() => !isGone && seedTabs(tabKey, open));
    return () => {
      isGone = true;
    };
  }, [tabKey, isRemote, isRepo, seedTabs]);
}

interface PickedTab {
  tabKey: string;
  tabId: string;
}

/**
 * Returns the tab that the user last opened or selected, but not a restored one. Each selection creates a new object,
 * so that effects run again.
 */
function usePickedTab(tabKey: string) {
  const [picked, setPicked] = useState<PickedTab>();
  if (picked && picked.tabKey !== tabKey) setPicked(undefined);
  const onPick = (tabId: string) => setPicked({ tabKey, tabId });
  return { picked, onPick };
}

interface WorkTabPaneProps {
  tab: WorkTabInstance;
  isActive: boolean;
  children: ReactNode;
}

/** A hidden pane takes no processor time, and keeps its content and scroll position. */
const WorkTabPane = ({ tab, isActive, children }: WorkTabPaneProps) => (
  <div
    role="tabpanel"
    aria-label={workTabLabel(tab)}
    inert={!isActive}
    className={cn('absolute inset-0 flex flex-col', !isActive && 'invisible [content-visibility:hidden]')}
  >
    {children}
  </div>
);

export function WorkPanel({ session, sessionId, storageKeyPrefix }: WorkPanelProps) {
  const activeSessionId = useSessionStore((state) => state.activeSessionId);
  const tabKey = activeSessionId || sessionId || session.id;
  const isRemote = isRemoteSession(session);
  const changesTab = useWorkPanelStore((state) => state.changesTab) && !isRemote;
  const filesExplorer = useWorkPanelStore((state) => state.filesExplorer) && !isRemote;
  const availableInstanceKinds = useWorkPanelStore((state) => state.availableInstanceKinds);
  const stored = useWorkPanelStore((state) => state.getTabs(tabKey));
  const isFolded = useWorkPanelStore((state) => state.isCollapsed(tabKey));
  const tabs = useMemo(() => visibleWorkTabs(stored, isRemote), [stored, isRemote]);
  const paneKeys = usePaneKeys(tabKey, tabs.instances);
  const { picked, onPick } = usePickedTab(tabKey);
  const { cwd } = useWorktreeCwd(session);
  const { isRepo, problem } = useGitStatus(cwd, changesTab);
  // If git can't open the repository, the Changes tab says why.
  useSeededTabs(tabKey, isRemote, problem !== undefined || isRepo);
  const [body, setBody] = useState<HTMLElement | null>(null);
  const dockFits = useDockFits(body);

  const paneOf = (tab: WorkTabInstance, isShown: boolean): ReactElement | false => {
    const pickedTab = picked?.tabId === tab.id ? picked : undefined;
    switch (tab.kind) {
      case 'changes':
        return <ChangesView session={session} sessionId={tabKey} active={isShown} />;
      case 'file':
        return <FileTab cwd={cwd} sessionId={tabKey} filePath={tab.path ?? ''} inactive={!isShown} />;
      case 'browser':
        // Only one embedded view is visible at a time; the main process keeps the others.
        return isShown && <BrowserPanel sessionId={tabKey} cwd={cwd} tab={tab} picked={pickedTab} />;
      case 'terminal':
      case 'remote-terminal':
        return (
          <TerminalTab
            sessionId={tabKey}
            ptyKey={terminalPtyKey(tabKey, tab.id)}
            target={terminalTargetForKind(tab.kind)}
            // The page doesn't know the folder of a remote session, but the main process does.
            waitsForFolder={!isRemote && !session.cwd?.trim()}
            picked={pickedTab}
          />
        );
    }
  };

  return (
    <aside {...USER_CONTENT} aria-label="Work panel" className="flex h-full min-w-0 flex-col bg-background">
      <div className="flex h-[39px] shrink-0 items-center gap-1 border-b px-1.5">
        <WorkPanelTabs key={tabKey} tabs={tabs} tabKey={tabKey} cwd={cwd} isRemote={isRemote} onPick={onPick} />
        {filesExplorer && <FilesOverlay session={session} sessionId={tabKey} container={body} dockFits={dockFits} />}
        <WorkPanelCollapseButton sessionId={tabKey} />
      </div>
      <div ref={setBody} className="relative min-h-0 flex-1 overflow-hidden">
        <FilesDock
          session={session}
          filesAvailable={filesExplorer}
          dockFits={dockFits}
          sessionId={tabKey}
          storageKeyPrefix={storageKeyPrefix}
        >
          {tabs.instances.length === 0 && (!changesTab || stored.seeded) && (
            <PaneNotice>{workTabEmptyMessage(filesExplorer, availableInstanceKinds)}</PaneNotice>
          )}
          {tabs.instances.map((tab, index) => {
            const isActive = tab.id === tabs.activeTabId;
            return (
              <WorkTabPane key={paneKeys[index]} tab={tab} isActive={isActive}>
                {paneOf(tab, isActive && !isFolded)}
              </WorkTabPane>
            );
          })}
        </FilesDock>
      </div>
    </aside>
  );
}

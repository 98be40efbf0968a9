// The code mode: its sidebar and the session on screen.
import { useCallback, useEffect } from 'react';
import { ResizableSplit } from '@/ui/foundation/kit/ResizableSplit';
import { useCodeWorkPanelStore, WorkPanelStoreContext } from '@/ui/foundation/panel/workPanelStores';
import { useProjectStore } from '@/ui/foundation/stores/projectStore';
import { useModeSessions } from '@/ui/foundation/stores/sessionLists';
import { isSameProjectState, useSessionUiStore } from '@/ui/foundation/stores/sessionUiStore';
import { useUiStore } from '@/ui/foundation/stores/uiStore';
import { NewSessionPane } from '../sessions/NewSessionPane';
import { SessionListErrorNotice } from '../sessions/SessionListErrorNotice';
import { useRestoredTabs } from '../sessions/useRestoredTabs';
import { CodeSessionInfoRow, CodeSessionSplitView } from './CodeSessionView';
import { CodeSessionSidebar } from './CodeSessionSidebar';
import { resolveCodeActiveProject } from './projectGroups';
import { type CodeSessions, useShownCodeSession } from './useShownCodeSession';

/** Resets the project filter if its project no longer exists. */
function useValidActiveProject(): void {
  const projects = useProjectStore((state) => state.projects);
  const loaded = useProjectStore((state) => state.loaded);
  const activeProject = useSessionUiStore((state) => state.activeProject);
  useEffect(() => {
    const valid = resolveCodeActiveProject(activeProject, projects);
    if (loaded && !isSameProjectState(valid, activeProject)) useSessionUiStore.getState().setActiveProject(valid);
  }, [activeProject, projects, loaded]);
}

function CodeSession(props: CodeSessions) {
  const { shown, isEmpty } = useShownCodeSession(props);
  if (shown) {
    return (
      <div className="flex h-full min-w-0 flex-col">
        <CodeSessionInfoRow session={shown} />
        <CodeSessionSplitView session={shown} />
      </div>
    );
  }
  return <NewSessionPane mode="code" hasSidebar isEmpty={isEmpty} />;
}

export function CodeViewContainer() {
  const projects = useProjectStore((state) => state.projects);
  const sessions = useModeSessions('code');
  const isRestored = useRestoredTabs();
  useValidActiveProject();
  const collapsed = useUiStore((state) => state.sidebarCollapsed.code);
  const setCollapsed = useCallback((next: boolean) => useUiStore.getState().setSidebarCollapsed('code', next), []);
  return (
    <WorkPanelStoreContext value={useCodeWorkPanelStore}>
      <div className="flex h-full flex-col">
        <SessionListErrorNotice />
        <ResizableSplit
          className="min-h-0 flex-1"
          primary={<CodeSessionSidebar projects={projects} sessions={sessions} />}
          secondary={isRestored && <CodeSession projects={projects} sessions={sessions} />}
          primaryName="sidebar"
          storageKey="vexel.session.sidebarWidth"
          defaultWidth={256}
          primaryMinWidth={160}
          primaryMaxWidth={400}
          secondaryMinWidth={480}
          collapsed={collapsed}
          onCollapsedChange={setCollapsed}
        />
      </div>
    </WorkPanelStoreContext>
  );
}

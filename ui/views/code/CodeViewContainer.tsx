// The code mode: the sidebar with the sessions of all projects, and the one on screen.
import { useCallback, useEffect, useLayoutEffect, useMemo } from 'react';
import type { SessionMetaView } from '@/bridge/events';
import type { Project } from '@/shared/types/project';
import { projectOrderKey } from '@/shared/utils/projects';
import { GUTTERED_COLUMN_CLASS } from '@/ui/composer/column';
import { EmptyStateComposer } from '@/ui/composer/EmptyStateComposer';
import { isSameProjectState } from '@/ui/composer/launch/projectState';
import { ipc } from '@/ui/foundation/ipc';
import { cn } from '@/ui/foundation/kit/cn';
import { ResizableSplit } from '@/ui/foundation/kit/ResizableSplit';
import { useCodeWorkPanelStore, WorkPanelStoreContext } from '@/ui/foundation/panel/workPanelStores';
import { isBeingOpened } from '@/ui/foundation/session/openRequests';
import { useCodeSessionStore } from '@/ui/foundation/session/sessionStore';
import { useProjectStore } from '@/ui/foundation/stores/projectStore';
import { BULK_ERROR_KEY, useSessionDataStore } from '@/ui/foundation/stores/sessionDataStore';
import { filterSessionsByProject } from '@/ui/foundation/stores/sessionLists';
import { useSessionUiStore } from '@/ui/foundation/stores/sessionUiStore';
import { useUiStore } from '@/ui/foundation/stores/uiStore';
import { ConfigStatusBanner } from '@/ui/timeline/banners/ConfigStatusBanner';
import { RestartPendingBanner } from '@/ui/timeline/banners/RestartPendingBanner';
import { useComposeSubmit } from '../sessions/composeSubmit';
import { loadConversation, run } from '../sessions/openSession';
import { SessionListErrorNotice } from '../sessions/SessionListErrorNotice';
import { SidebarExpandButton } from '../sessions/sidebarControls';
import { useModeSelectionGuard } from '../sessions/useModeSelectionGuard';
import { useRestoredTabs } from '../sessions/useRestoredTabs';
import { useScopedSessions } from '../sessions/useSessionLists';
import { CodeSessionInfoRow, CodeSessionSplitView } from './CodeSessionView';
import { CodeSessionSidebar } from './CodeSessionSidebar';
import { pickFirstCodeProjectSession, resolveCodeActiveProject } from './projectGroups';

interface CodeSessions {
  projects: readonly Project[];
  /** Those of all projects. */
  sessions: readonly SessionMetaView[];
}

/** The project filter never names a project that is gone. */
function useValidActiveProject(): void {
  const projects = useProjectStore((state) => state.projects);
  const loaded = useProjectStore((state) => state.loaded);
  const activeProject = useSessionUiStore((state) => state.activeProject);
  useEffect(() => {
    const valid = resolveCodeActiveProject(activeProject, projects);
    if (loaded && !isSameProjectState(valid, activeProject)) useSessionUiStore.getState().setActiveProject(valid);
  }, [activeProject, projects, loaded]);
}

/** The session on screen, selected and with its conversation, and whether there is certainly none to show. */
function useShownSession({ projects, sessions }: CodeSessions) {
  const activeProject = useSessionUiStore((state) => state.activeProject);
  const visible = useMemo(() => filterSessionsByProject(sessions, activeProject), [sessions, activeProject]);
  const pickFirst = useCallback(
    (candidates: readonly SessionMetaView[]) => pickFirstCodeProjectSession(projects, candidates),
    [projects],
  );
  useModeSelectionGuard('code', visible, pickFirst, {
    projectOrderKey: projectOrderKey(projects),
    availableSessions: sessions,
  });

  const isComposing = useCodeSessionStore((state) => state.isComposingNew);
  const activeId = useCodeSessionStore((state) => state.activeSessionId);
  const tabs = useCodeSessionStore((state) => state.tabs);
  const isListed = useSessionDataStore(({ sessionListError }) => sessionListError[BULK_ERROR_KEY] === null);
  const first = useMemo(() => pickFirst(visible), [pickFirst, visible]);
  const isActive = ({ id }: SessionMetaView) => id === activeId;
  // The tabs know a session that is new, or open since before the lists came.
  const shown =
    activeId === undefined ? (isComposing ? undefined : first) : (sessions.find(isActive) ?? tabs.find(isActive));

  const shownId = shown?.id;
  const isLoaded = useCodeSessionStore((state) => !!state.sessions[shownId ?? '']?.timelineHydrated);
  useLayoutEffect(() => {
    if (shownId === undefined) return;
    const { activeSessionId, setActiveSession } = useCodeSessionStore.getState();
    if (activeSessionId === undefined) setActiveSession(shownId, { fallback: true });
    if (!isLoaded && !isBeingOpened(shownId)) void loadConversation(shownId);
  }, [shownId, isLoaded]);

  // It may have called for attention while another mode was on screen.
  useEffect(() => {
    const { activeSessionId } = useCodeSessionStore.getState();
    if (activeSessionId) run('markSessionSeen', ipc.markSessionSeen(activeSessionId));
  }, []);

  return { shown, isEmpty: isComposing || (isListed && activeId === undefined && !first) };
}

function CodeSession(props: CodeSessions) {
  const { shown, isEmpty } = useShownSession(props);
  const isSidebarHidden = useUiStore((state) => state.sidebarCollapsed.code);
  const onSubmit = useComposeSubmit('code');
  if (shown) {
    return (
      <div className="flex h-full min-w-0 flex-col">
        <CodeSessionInfoRow session={shown} />
        <CodeSessionSplitView session={shown} />
      </div>
    );
  }
  return (
    <main className="relative flex h-full min-w-0 flex-col">
      {isSidebarHidden && (
        <div className="absolute top-2 left-2 z-10 flex">
          <SidebarExpandButton />
        </div>
      )}
      <ConfigStatusBanner />
      <div className={cn(GUTTERED_COLUMN_CLASS, 'min-h-0 flex-1 justify-center *:flex-initial')}>
        <RestartPendingBanner />
        {/* Not before: a session would take its place, and with it what was typed by then. */}
        {isEmpty && <EmptyStateComposer mode="code" onSubmit={onSubmit} />}
      </div>
    </main>
  );
}

export function CodeViewContainer() {
  const { projects, sessions, error, retry } = useScopedSessions('code', { allProjects: true });
  const isRestored = useRestoredTabs();
  useValidActiveProject();
  const collapsed = useUiStore((state) => state.sidebarCollapsed.code);
  const setCollapsed = useCallback((next: boolean) => useUiStore.getState().setSidebarCollapsed('code', next), []);
  return (
    <WorkPanelStoreContext value={useCodeWorkPanelStore}>
      <div className="flex h-full flex-col">
        <SessionListErrorNotice error={error} onRetry={retry} />
        <ResizableSplit
          className="min-h-0 flex-1"
          primary={<CodeSessionSidebar projects={projects} sessions={sessions} />}
          secondary={isRestored && <CodeSession projects={projects} sessions={sessions} />}
          storageKey="vexel.session.sidebarWidth"
          defaultWidth={256}
          primaryMinWidth={160}
          primaryMaxWidth={400}
          secondaryMinWidth={400}
          collapsed={collapsed}
          onCollapsedChange={setCollapsed}
        />
      </div>
    </WorkPanelStoreContext>
  );
}

// The design mode: the sessions of the chosen project, and the session on screen.
import { useCallback, useDeferredValue, useMemo } from 'react';
import type { SessionMeta } from '@/shared/types/session';
import { ResizableSplit } from '@/ui/foundation/kit/ResizableSplit';
import { useSessionDataStore } from '@/ui/foundation/stores/sessionDataStore';
import { filterSessionsByProject, useModeSessions } from '@/ui/foundation/stores/sessionLists';
import { useSessionUiStore } from '@/ui/foundation/stores/sessionUiStore';
import { useUiStore } from '@/ui/foundation/stores/uiStore';
import { Subheader } from '../projects/Subheader';
import { DesignSessionSidebar } from '../sessions/DesignSessionSidebar';
import { NewSessionPane } from '../sessions/NewSessionPane';
import { SessionListErrorNotice } from '../sessions/SessionListErrorNotice';
import { useRestoredTabs } from '../sessions/useRestoredTabs';
import { useShownSession } from '../sessions/useShownSession';
import { DesignSessionInfoRow, DesignSessionSplitView } from './DesignSessionView';

function DesignSession({ sessions }: { sessions: readonly SessionMeta[] }) {
  // If the list can't be loaded, the user can still start a new session.
  const isListed = useSessionDataStore((state) => state.isListed || state.listError !== undefined);
  const { shown, isEmpty } = useShownSession('design', sessions, { isListed });
  if (!shown) return <NewSessionPane mode="design" hasSidebar={sessions.length > 0} isEmpty={isEmpty} />;
  return (
    <div className="flex h-full min-w-0 flex-col">
      <DesignSessionInfoRow session={shown} />
      <DesignSessionSplitView key={shown.id} session={shown} />
    </div>
  );
}

export function DesignViewContainer() {
  const filter = useSessionUiStore((state) => state.activeProject);
  const designs = useModeSessions('design');
  const sessions = useMemo(() => filterSessionsByProject(designs, filter), [designs, filter]);
  const isRestored = useRestoredTabs();
  const isFolded = useUiStore((state) => state.sidebarCollapsed.design);
  const setFolded = useCallback((next: boolean) => useUiStore.getState().setSidebarCollapsed('design', next), []);
  const hasSidebar = sessions.length > 0;
  // Deferred, so that the sidebar appears without an animation with the first session. Only collapsing is animated.
  const moves = useDeferredValue(hasSidebar);
  return (
    // Hide everything behind an artifact in full screen, so that the keyboard can't reach it.
    <div className="flex h-full flex-col has-data-covers-window:invisible">
      <Subheader />
      <SessionListErrorNotice />
      <ResizableSplit
        className="min-h-0 flex-1"
        primary={hasSidebar && <DesignSessionSidebar sessions={sessions} />}
        secondary={isRestored && <DesignSession sessions={sessions} />}
        primaryName="sidebar"
        storageKey="vexel.design.sidebarWidth"
        defaultWidth={256}
        primaryMinWidth={160}
        primaryMaxWidth={400}
        secondaryMinWidth={400}
        collapsed={isFolded || !hasSidebar}
        onCollapsedChange={setFolded}
        hideDividerWhenCollapsed={!hasSidebar}
        paneTransition={moves}
      />
    </div>
  );
}

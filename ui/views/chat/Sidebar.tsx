// The chat mode's sidebar: the open chats, the runs of scheduled tasks, and the history.
import { memo, useMemo } from 'react';
import { useShallow } from 'zustand/react/shallow';
import { sortSessionsPinnedFirst } from '@/shared/utils/sessionOrder';
import { useFocusAfterList } from '@/ui/foundation/exitToConversation';
import { useChatStore } from '@/ui/foundation/session/sessionStore';
import { useSessionDataStore } from '@/ui/foundation/stores/sessionDataStore';
import { isScheduledRun } from '@/ui/foundation/stores/sessionLists';
import { SIDEBAR_TESTID } from '@/ui/foundation/telemetry/capture/testIds';
import { useSteadyOrder } from '../sessions/useSteadyOrder';
import { ScheduledRunsSection } from './ScheduledRuns';
import { SessionList } from './SessionList';
import { Tabs } from './Tabs';

export const Sidebar = memo(function Sidebar() {
  const openIds = useChatStore((state) => state.openIds);
  const open = useSessionDataStore(
    useShallow(({ sessions }) =>
      sessions.filter((session) => openIds.includes(session.id) && !isScheduledRun(session)),
    ),
  );
  const [chats, hover] = useSteadyOrder(useMemo(() => sortSessionsPinnedFirst(open), [open]));
  useFocusAfterList(true);
  return (
    <nav {...hover} aria-label="Chats" data-testid={SIDEBAR_TESTID} className="flex h-full flex-col bg-sidebar p-2">
      <Tabs tabs={chats} />
      <ScheduledRunsSection />
      <div className="flex-1" />
      <SessionList />
    </nav>
  );
});

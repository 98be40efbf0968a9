// A code session on screen: its conversation, and the work panel beside it.
import { useCallback } from 'react';
import type { SessionMetaView } from '@/bridge/events';
import { useWorktreeCwd } from '@/ui/components/workspace/worktreeCwd';
import { ResizableSplit } from '@/ui/foundation/kit/ResizableSplit';
import { useCodeWorkPanelStore } from '@/ui/foundation/panel/workPanelStores';
import { WorkPanelExpandButton } from '@/ui/panels/collapseButtons';
import { WorkPanel } from '@/ui/panels/WorkPanel';
import { AgentTimelineView } from '@/ui/timeline/AgentTimelineView';
import { SessionInfoShell } from '../sessions/SessionInfoShell';

interface CodeSessionProps {
  session: SessionMetaView;
}

export function CodeSessionInfoRow({ session }: CodeSessionProps) {
  const { cwd } = useWorktreeCwd(session);
  return <SessionInfoShell title={session.title} sessionPath={cwd} />;
}

export function CodeSessionSplitView({ session }: CodeSessionProps) {
  const { id } = session;
  const collapsed = useCodeWorkPanelStore((state) => state.isCollapsed(id));
  const setCollapsed = useCallback((next: boolean) => useCodeWorkPanelStore.getState().setCollapsed(id, next), [id]);
  return (
    <ResizableSplit
      className="min-h-0 flex-1"
      side="right"
      primary={<WorkPanel session={session} sessionId={id} storageKeyPrefix="vexel.codeview" />}
      secondary={<CodeChatPanel sessionId={id} isPanelCollapsed={collapsed} />}
      storageKey="vexel.codeview.workWidth"
      defaultWidth={900}
      primaryMinWidth={320}
      secondaryMinWidth={480}
      collapsed={collapsed}
      onCollapsedChange={setCollapsed}
    />
  );
}

const CodeChatPanel = ({ sessionId, isPanelCollapsed }: { sessionId: string; isPanelCollapsed: boolean }) => (
  <main className="flex h-full min-w-0 flex-col">
    <div className="flex h-[39px] shrink-0 items-center justify-between border-b pr-1.5 pl-4 text-muted-foreground">
      Chat UI
      {isPanelCollapsed && <WorkPanelExpandButton sessionId={sessionId} />}
    </div>
    <AgentTimelineView pinUserMessages />
  </main>
);

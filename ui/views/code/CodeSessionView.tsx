// A code session on screen: its conversation, and the work panel beside it.
import type { SessionMetaView } from '@/bridge/events';
import { useWorktreeCwd } from '@/ui/components/workspace/useWorktreeCwd';
import { useWorkPanelStore } from '@/ui/foundation/panel/workPanelStores';
import { WorkPanelExpandButton } from '@/ui/panels/collapseButtons';
import { AgentTimelineView } from '@/ui/timeline/AgentTimelineView';
import { StartingConversationPlaceholder, useIsStartingConversation } from '@/ui/timeline/StartingConversation';
import { SessionInfoShell } from '../sessions/SessionInfoShell';
import { WorkPanelSplit } from '../sessions/WorkPanelSplit';

interface CodeSessionProps {
  session: SessionMetaView;
}

export function CodeSessionInfoRow({ session }: CodeSessionProps) {
  const { cwd } = useWorktreeCwd(session);
  return <SessionInfoShell title={session.title} sessionPath={cwd} />;
}

export const CodeSessionSplitView = ({ session }: CodeSessionProps) => (
  <WorkPanelSplit
    session={session}
    storageKeyPrefix="vexel.codeview"
    defaultWidth={900}
    conversationMinWidth={480}
    keepsDivider
  >
    <CodeChatPanel session={session} />
  </WorkPanelSplit>
);

function CodeChatPanel({ session }: CodeSessionProps) {
  const sessionId = session.id;
  const isPanelFolded = useWorkPanelStore((state) => state.isCollapsed(sessionId));
  const isStarting = useIsStartingConversation(session);
  return (
    <main className="flex h-full min-w-0 flex-col">
      <div className="flex h-[39px] shrink-0 items-center justify-between border-b pr-1.5 pl-4 text-muted-foreground">
        Chat UI
        {isPanelFolded && <WorkPanelExpandButton sessionId={sessionId} />}
      </div>
      <AgentTimelineView
        pinUserMessages
        placeholder={isStarting && <StartingConversationPlaceholder sessionId={sessionId} />}
      />
    </main>
  );
}

// An open design session: its header, and its conversation with the artifact beside it.
import { GitBranch } from 'lucide-react';
import type { SessionMeta } from '@/shared/types/session';
import { useGitStatus } from '@/ui/components/workspace/gitQueries';
import { useWorktreeCwd } from '@/ui/components/workspace/useWorktreeCwd';
import { Badge } from '@/ui/foundation/kit/Badge';
import { ResizableSplit } from '@/ui/foundation/kit/ResizableSplit';
import { useAgentTabStore } from '@/ui/foundation/panel/agentTabStore';
import { StartingConversationPlaceholder, useIsStartingConversation } from '@/ui/timeline/StartingConversation';
import { AgentTabs } from '@/ui/timeline/subagents/AgentTabs';
import { AgentPane, AgentTimelineView } from '../sessions/conversation';
import { SessionInfoShell } from '../sessions/SessionInfoShell';
import { ArtifactFrame } from './ArtifactFrame';
import { useArtifact } from './useArtifact';

interface DesignSessionProps {
  session: SessionMeta;
}

export function DesignSessionInfoRow({ session }: DesignSessionProps) {
  const { cwd } = useWorktreeCwd(session);
  const { branch, isDetached } = useGitStatus(cwd);
  return (
    <SessionInfoShell title={session.title} sessionPath={cwd}>
      {branch && !isDetached && (
        <Badge variant="outline" title={branch}>
          <GitBranch aria-hidden className="size-3" />
          {branch}
        </Badge>
      )}
    </SessionInfoShell>
  );
}

export function DesignSessionSplitView({ session }: DesignSessionProps) {
  const { id, projectId } = session;
  useArtifact(id, projectId);
  const isStarting = useIsStartingConversation(session);
  const agentTabs = useAgentTabStore((state) => state.getTabs(id));
  return (
    <ResizableSplit
      className="min-h-0 flex-1"
      side="right"
      primary={<ArtifactFrame />}
      secondary={
        <main className="flex h-full min-w-0 flex-col">
          {agentTabs.instances.length > 0 && (
            <div className="border-b px-2 py-1.5">
              <AgentTabs key={id} tabKey={id} tabs={agentTabs} />
            </div>
          )}
          <AgentPane sessionId={id}>
            <AgentTimelineView
              composerPlaceholder="Describe a prototype, presentation, or design to create…"
              pinUserMessages
              notice={isStarting && <StartingConversationPlaceholder sessionId={id} />}
            />
          </AgentPane>
        </main>
      }
      primaryName="artifact"
      storageKey="vexel.design.workWidth"
      defaultWidth={900}
      primaryMinWidth={320}
      secondaryMinWidth={480}
    />
  );
}

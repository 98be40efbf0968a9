// Where the conversations of a session's agents show: the main agent's, or that of the subagent whose tab is open.
import type { ReactNode } from 'react';
import { cn } from '@/ui/foundation/kit/cn';
import { useAgentTabStore } from '@/ui/foundation/panel/agentTabStore';
import { SubagentTab } from './SubagentTab';

interface AgentPaneProps {
  sessionId: string;
  /** The main agent's. It keeps its size while it is hidden, and with that its place and its terminal's lines. */
  children: ReactNode;
}

export function AgentPane({ sessionId, children }: AgentPaneProps) {
  const { instances, activeTabId } = useAgentTabStore((state) => state.getTabs(sessionId));
  const tab = instances.find(({ id }) => id === activeTabId);
  return (
    <div className="relative flex min-h-0 flex-1 flex-col">
      <div
        inert={tab !== undefined}
        className={cn('flex min-h-0 flex-1 flex-col', tab && '[content-visibility:hidden]')}
      >
        {children}
      </div>
      {tab && (
        <div className="absolute inset-0 flex flex-col bg-background">
          <SubagentTab
            key={tab.id}
            subagentId={tab.subagentId}
            path={tab.sessionFile}
            parentSessionId={tab.parentSessionId}
          />
        </div>
      )}
    </div>
  );
}

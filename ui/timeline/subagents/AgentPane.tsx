// Shows the conversation of one of a session's agents: the main agent, or the subagent whose tab is open.
import type { ReactNode } from 'react';
import { cn } from '@/ui/foundation/kit/cn';
import { useAgentTabStore } from '@/ui/foundation/panel/agentTabStore';
import { IsCovered } from '../layout/ComposerCards';
import { SubagentTab } from './SubagentTab';

interface AgentPaneProps {
  sessionId: string;
  /**
   * The main agent's conversation. It keeps its size while hidden, and with it the scroll position and the line
   * wrapping of its terminal.
   */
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
        <IsCovered value={tab !== undefined}>{children}</IsCovered>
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

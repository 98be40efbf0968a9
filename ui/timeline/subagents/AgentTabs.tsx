// The tabs above a conversation that switch between the main agent and its subagents.
import { Bot } from 'lucide-react';
import { useId, useRef } from 'react';
import { TabChip, useTabStrip } from '@/ui/foundation/kit/tabStrip';
import { useRowFocus } from '@/ui/foundation/kit/useRowFocus';
import { useAgentTabStore, type AgentTabPanel } from '@/ui/foundation/panel/agentTabStore';
import { useSessionStore } from '@/ui/foundation/session/modeSession';

const MAIN_AGENT = { id: '', subagentTitle: 'Main agent' };

const ASKS = (
  <span className="grid size-3.5 shrink-0 place-items-center">
    <span role="img" aria-label="Needs you" className="size-1.5 rounded-full bg-attention" />
  </span>
);

interface AgentTabsProps {
  /** The id of the session that started the subagents. */
  tabKey: string;
  tabs: AgentTabPanel;
}

export function AgentTabs({ tabKey, tabs: { instances, activeTabId } }: AgentTabsProps) {
  const { setActiveTab, closeTab } = useAgentTabStore.getState();
  const tabs = [MAIN_AGENT, ...instances];
  const isAsking = useSessionStore(({ sessions }) => sessions[tabKey]?.needsInput);
  const elementIds = useId();
  const stripRef = useRef<HTMLDivElement>(null);
  useTabStrip(stripRef, activeTabId);
  const { stop, listProps } = useRowFocus(
    tabs.map(({ id }) => id),
    activeTabId,
    { horizontal: true },
  );

  return (
    <div ref={stripRef} className="scrollbar-none min-w-0 scroll-px-4 overflow-x-auto">
      {/* A tab list may only contain tabs, so it refers to them by id instead of containing them and their close
          buttons. */}
      <div
        role="tablist"
        aria-label="Agent sessions"
        aria-owns={tabs.map((_, index) => `${elementIds}${index}`).join(' ')}
      />
      <div {...listProps} className="flex w-max gap-0.5">
        {tabs.map(({ id, subagentTitle }, index) => (
          <TabChip
            key={id}
            id={id}
            elementId={`${elementIds}${index}`}
            // The main agent's request is in the conversation that is now hidden, so the tab indicates it.
            icon={id === '' && activeTabId !== '' && isAsking ? ASKS : <Bot className="size-3.5" />}
            label={subagentTitle.trim() || 'Subagent'}
            isActive={id === activeTabId}
            isStop={id === stop}
            onActivate={() => setActiveTab(tabKey, id)}
            onClose={id === '' ? undefined : () => closeTab(tabKey, id)}
          />
        ))}
      </div>
    </div>
  );
}

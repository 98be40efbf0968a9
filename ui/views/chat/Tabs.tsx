// The top of the chat sidebar: its buttons, the open chats, and the keyboard shortcuts for them.
import { useEffect, useMemo, useRef } from 'react';
import { latinKey } from '@/shared/utils/latinKey';
import type { SessionMeta } from '@/shared/types/session';
import { ipc } from '@/ui/foundation/ipc';
import { useRowFocus } from '@/ui/foundation/kit/useRowFocus';
import { useChatStore } from '@/ui/foundation/session/sessionStore';
import { showOutcome } from '../sessions/requestFailures';
import { NewEntityButton, SidebarCollapseButton, SidebarSearchButton } from '../sessions/sidebarControls';
import { openChat, startNewChat } from './openChat';
import { tabElementId, TabRow } from './TabRow';

const selectTab = (sessionId: string): void => void openChat(sessionId, 'switchTab');
const closeTab = (sessionId: string): void => showOutcome('closeTab', 'Closed', ipc.closeTab(sessionId));

/**
 * Opens the next or previous chat, wrapping around. If none of the chats is active, opens the first or the last one.
 */
function cycle(ids: readonly string[], direction: 1 | -1): void {
  if (ids.length === 0) return;
  const current = ids.indexOf(useChatStore.getState().activeSessionId ?? '');
  const next = current >= 0 ? (current + direction + ids.length) % ids.length : direction > 0 ? 0 : ids.length - 1;
  selectTab(ids[next]!);
}

function useChatShortcuts(ids: readonly string[]): void {
  const latest = useRef(ids);
  useEffect(() => {
    latest.current = ids;
  }, [ids]);
  useEffect(() => {
    const onKeyDown = (event: KeyboardEvent) => {
      const { key, ctrlKey, metaKey, shiftKey } = event;
      const begins = latinKey(event) === 'k' && shiftKey && (ctrlKey || metaKey);
      const cycles = key === 'Tab' && ctrlKey && !metaKey;
      if (!begins && !cycles) return;
      event.preventDefault();
      if (begins) startNewChat();
      else cycle(latest.current, shiftKey ? -1 : 1);
    };
    window.addEventListener('keydown', onKeyDown);
    return () => window.removeEventListener('keydown', onKeyDown);
  }, []);
}

export function Tabs({ tabs }: { tabs: readonly SessionMeta[] }) {
  const activeSessionId = useChatStore((state) => state.activeSessionId);
  const streamingSessionIds = useChatStore((state) => state.streamingSessionIds);
  const ids = useMemo(() => tabs.map(({ id }) => id), [tabs]);
  const { stop, listProps } = useRowFocus(ids, activeSessionId);
  useChatShortcuts(ids);

  return (
    <>
      <div className="mb-2 flex shrink-0 items-center">
        <NewEntityButton label="New chat" onClick={startNewChat} active={!activeSessionId} />
        <SidebarSearchButton />
        <SidebarCollapseButton />
      </div>
      {/* A tablist may only contain tabs. It refers to them by id, because the rows also contain other buttons. */}
      {ids.length > 0 && (
        <div
          role="tablist"
          aria-orientation="vertical"
          aria-label="Open chats"
          aria-owns={ids.map(tabElementId).join(' ')}
        />
      )}
      <div {...listProps} className="flex min-h-0 flex-col overflow-y-auto">
        {tabs.map((tab) => (
          <TabRow
            key={tab.id}
            tab={tab}
            active={tab.id === activeSessionId}
            streaming={streamingSessionIds.includes(tab.id)}
            isStop={tab.id === stop}
            onSelect={selectTab}
            onClose={closeTab}
          />
        ))}
      </div>
    </>
  );
}

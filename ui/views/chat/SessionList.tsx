// "History": a list of all stored chats except scheduled runs. It opens above its button at the bottom of the sidebar.
import { History, Trash2 } from 'lucide-react';
import { Popover } from 'radix-ui';
import { memo, useCallback, useMemo, useState } from 'react';
import type { SessionMeta } from '@/shared/types/session';
import { sortSessionsByRecency } from '@/shared/utils/sessionOrder';
import { ipc } from '@/ui/foundation/ipc';
import { cn } from '@/ui/foundation/kit/cn';
import { PopoverContent } from '@/ui/foundation/kit/PopoverContent';
import { rowStopProps, useRowFocus } from '@/ui/foundation/kit/useRowFocus';
import { useChatStore } from '@/ui/foundation/session/sessionStore';
import { isScheduledRun, useModeSessions } from '@/ui/foundation/stores/sessionLists';
import { LongList } from '../sessions/LongList';
import { showOutcome } from '../sessions/requestFailures';
import { SessionRemoteBadge } from '../sessions/RemoteBadge';
import { ACTIVE_ROW_CLASS, ROW_CLASS, ROW_TITLE_CLASS, RowActions, RowHoverAction } from '../sessions/sidebarControls';
import { openChat } from './openChat';
import { useHeldRows } from './useHeldRows';

export function SessionList() {
  const [open, setOpen] = useState(false);
  return (
    <Popover.Root open={open} onOpenChange={setOpen}>
      <Popover.Trigger
        aria-label="Saved sessions"
        className={cn(
          'mt-2 flex h-7.5 shrink-0 items-center gap-2 rounded-md px-2 text-muted-foreground transition-colors',
          'hover:bg-hover hover:text-foreground data-[state=open]:bg-selected data-[state=open]:text-foreground',
        )}
      >
        <History />
        History
      </Popover.Trigger>
      <PopoverContent
        side="top"
        aria-label="Saved sessions"
        // If the chat on screen is deleted, the next chat's composer takes the focus. Keep the list open then.
        onFocusOutside={(event) => event.preventDefault()}
        className="flex max-h-80 w-(--radix-popover-trigger-width) min-w-60 flex-col overflow-hidden p-0"
      >
        <SavedSessions onOpened={() => setOpen(false)} />
      </PopoverContent>
    </Popover.Root>
  );
}

/** Takes the focus if it was lost because the last row was removed together with its focused button. */
function restoreLostFocus(element: HTMLElement | null): void {
  if (document.activeElement === document.body) element?.focus();
}

function SavedSessions({ onOpened }: { onOpened(): void }) {
  const chats = useModeSessions('chat');
  const activeSessionId = useChatStore((state) => state.activeSessionId);
  const sessions = useMemo(() => sortSessionsByRecency(chats.filter((session) => !isScheduledRun(session))), [chats]);
  const { ids, rows, onPointerMove } = useHeldRows(sessions);
  const { stopIndex, listProps } = useRowFocus(ids);

  const open = useCallback(
    (sessionId: string) => {
      void openChat(sessionId, 'openSession');
      onOpened();
    },
    [onOpened],
  );

  if (sessions.length === 0)
    return (
      <p ref={restoreLostFocus} tabIndex={-1} className="px-3 py-2 text-muted-foreground outline-none">
        No saved sessions.
      </p>
    );
  return (
    <div {...listProps} onPointerMove={onPointerMove} className="min-h-0 overflow-y-auto p-1">
      <LongList
        items={rows}
        label="Saved sessions"
        stopIndex={stopIndex}
        draw={(session, isStop) => (
          <SavedSessionRow session={session} active={session.id === activeSessionId} isStop={isStop} onOpen={open} />
        )}
      />
    </div>
  );
}

interface SavedSessionRowProps {
  session: SessionMeta;
  active: boolean;
  isStop: boolean;
  onOpen(sessionId: string): void;
}

const SavedSessionRow = memo(function SavedSessionRow({ session, active, isStop, onOpen }: SavedSessionRowProps) {
  const { id, title } = session;
  return (
    <div data-row={id} className={cn(ROW_CLASS, active && ACTIVE_ROW_CLASS)}>
      <SessionRemoteBadge session={session} isStop={isStop} onClick={() => onOpen(id)} className="ml-2" />
      <button
        type="button"
        aria-label={`Open ${title}`}
        aria-current={active || undefined}
        title={title}
        {...rowStopProps(isStop)}
        onClick={() => onOpen(id)}
        className={cn(ROW_TITLE_CLASS, 'truncate')}
      >
        {title || 'Untitled'}
      </button>
      <RowActions>
        <RowHoverAction
          icon={<Trash2 />}
          title="Delete"
          label={`Delete ${title}`}
          tabIndex={isStop ? 0 : -1}
          onClick={() => showOutcome('deleteSessionTab', 'Deleted', ipc.deleteSessionTab(id))}
        />
      </RowActions>
    </div>
  );
});

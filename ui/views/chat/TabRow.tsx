// An open chat in the sidebar: its title, status and actions.
import { Pin, X } from 'lucide-react';
import { memo } from 'react';
import type { SessionMeta } from '@/shared/types/session';
import { ipc } from '@/ui/foundation/ipc';
import { cn } from '@/ui/foundation/kit/cn';
import { rowStopProps } from '@/ui/foundation/kit/useRowFocus';
import { useSessionDataStore } from '@/ui/foundation/stores/sessionDataStore';
import { useInlineRename } from '../sessions/inlineRename';
import { Dot, RecoveredDraftDot } from '../sessions/marks';
import { showFailure } from '../sessions/requestFailures';
import { PinAction, RenameAction, RenamedRow } from '../sessions/rowActions';
import { ACTIVE_ROW_CLASS, ROW_CLASS, ROW_TITLE_CLASS, RowActions, RowHoverAction } from '../sessions/sidebarControls';

interface TabRowProps {
  tab: SessionMeta;
  active: boolean;
  streaming: boolean;
  /** The row is the one that Tab focuses in the list. */
  isStop: boolean;
  onSelect(sessionId: string): void;
  onClose(sessionId: string): void;
}

export const tabElementId = (sessionId: string): string => `chat-tab-${sessionId}`;

export const TabRow = memo(function TabRow({ tab, active, streaming, isStop, onSelect, onClose }: TabRowProps) {
  const { id, projectId, title, pinned, needsInput } = tab;
  const { titleRef, ...rename } = useInlineRename(title, (next) =>
    showFailure('renameSession', ipc.renameSession(id, next)),
  );
  const tabIndex = isStop ? 0 : -1;

  if (rename.renaming) return <RenamedRow id={id} renaming={rename} ariaLabel="Rename session" />;
  const needsUser = needsInput && (streaming || !active);
  return (
    <div className={cn(ROW_CLASS, active && ACTIVE_ROW_CLASS)} data-row={id}>
      <button
        ref={titleRef}
        type="button"
        role="tab"
        id={tabElementId(id)}
        aria-selected={active}
        title={title}
        {...rowStopProps(isStop)}
        // The history closes at the first click of a double click, and the second one hits this row.
        onClick={({ detail }) => detail <= 1 && onSelect(id)}
        className={cn(ROW_TITLE_CLASS, 'flex items-center gap-2')}
      >
        {pinned && <Pin aria-label="Pinned" className="size-3.5" />}
        {/* At the end of the row, a click on a dot would hit “Close”, which appears under the pointer. */}
        <span className="flex items-center gap-1.5 empty:hidden">
          {needsUser && <Dot kind="attention" title="Needs you" />}
          {streaming && !needsUser && <Dot kind="running" title="Running" />}
          <RecoveredDraftDot sessionId={id} />
        </span>
        <span className="min-w-0 flex-1 truncate">{title || 'New chat'}</span>
      </button>
      <RowActions>
        <PinAction
          pinned={pinned}
          name={title || 'chat'}
          tabIndex={tabIndex}
          onClick={() =>
            showFailure(
              'updateSession',
              useSessionDataStore.getState().updateSession(projectId, id, { pinned: !pinned }),
            )
          }
        />
        <RenameAction name={title || 'chat'} tabIndex={tabIndex} onClick={rename.begin} />
        <RowHoverAction
          icon={<X />}
          title="Close"
          label={`Close ${title || 'tab'}`}
          tabIndex={tabIndex}
          onClick={() => onClose(id)}
        />
      </RowActions>
    </div>
  );
});

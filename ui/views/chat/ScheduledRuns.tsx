// The sidebar's section for the chats that scheduled tasks have started.
import { Trash2 } from 'lucide-react';
import { memo, useMemo } from 'react';
import type { SessionMeta } from '@/shared/types/session';
import { useFocusAfterList } from '@/ui/foundation/exitToConversation';
import { ipc } from '@/ui/foundation/ipc';
import { cn } from '@/ui/foundation/kit/cn';
import { fullTimestamp, relativeLabel } from '@/ui/foundation/kit/time';
import { rowStopProps, useRowFocus } from '@/ui/foundation/kit/useRowFocus';
import { useTimeLabel } from '@/ui/foundation/kit/useTimeLabel';
import { useChatStore } from '@/ui/foundation/session/sessionStore';
import { isScheduledRun, useModeSessions } from '@/ui/foundation/stores/sessionLists';
import { useInlineRename } from '../sessions/inlineRename';
import { LongList } from '../sessions/LongList';
import { Dot } from '../sessions/marks';
import { showFailure, showOutcome } from '../sessions/requestFailures';
import { RenameAction, RenamedRow } from '../sessions/rowActions';
import {
  ACTIVE_ROW_CLASS,
  ROW_CLASS,
  ROW_TITLE_CLASS,
  RowActions,
  RowHoverAction,
  UNTIL_ROW_ACTIONS,
} from '../sessions/sidebarControls';
import { openChat } from './openChat';
import { useHeldRows } from './useHeldRows';

export type RunState = 'running' | 'failed' | 'needs-input' | 'seen';

export function runState(
  { scheduledRun, needsInput }: Pick<SessionMeta, 'scheduledRun' | 'needsInput'>,
  streaming: boolean,
): RunState {
  // Nobody watches a scheduled run, so a question that waits for an answer takes precedence over "running".
  if (streaming || !scheduledRun || scheduledRun.outcome === 'running') return needsInput ? 'needs-input' : 'running';
  if (scheduledRun.outcome === 'failed') return 'failed';
  return needsInput ? 'needs-input' : 'seen';
}

const DOTS = {
  running: <Dot kind="running" title="Running" />,
  failed: <Dot kind="failed" title="Failed" />,
  'needs-input': <Dot kind="attention" title="Needs you" />,
  seen: null,
};

export function ScheduledRunsSection() {
  const chats = useModeSessions('chat');
  const openIds = useChatStore((state) => state.openIds);
  const activeSessionId = useChatStore((state) => state.activeSessionId);
  const streamingSessionIds = useChatStore((state) => state.streamingSessionIds);
  const runs = useMemo(
    () => chats.filter(isScheduledRun).sort((a, b) => b.scheduledRun!.scheduledFor - a.scheduledRun!.scheduledFor),
    [chats],
  );
  const { ids, rows, onPointerMove } = useHeldRows(runs);
  const { stopIndex, listProps } = useRowFocus(ids, activeSessionId);
  useFocusAfterList(runs.length > 0);
  if (runs.length === 0) return null;

  const isStreaming = ({ id, scheduledRun }: SessionMeta) =>
    streamingSessionIds.includes(id) && (scheduledRun?.outcome === 'running' || openIds.includes(id));
  return (
    <section aria-label="Scheduled" className="mt-4 shrink-0">
      <h2 className="mb-1 px-2 text-xs text-muted-foreground">Scheduled</h2>
      <div {...listProps} onPointerMove={onPointerMove} className="max-h-42 overflow-y-auto">
        <LongList
          items={rows}
          label="Scheduled"
          stopIndex={stopIndex}
          draw={(session, isStop) => (
            <ScheduledRunRow
              run={session}
              active={session.id === activeSessionId}
              streaming={isStreaming(session)}
              isStop={isStop}
            />
          )}
        />
      </div>
    </section>
  );
}

interface ScheduledRunRowProps {
  run: SessionMeta;
  active: boolean;
  streaming: boolean;
  isStop: boolean;
}

const ScheduledRunRow = memo(function ScheduledRunRow({
  run: session,
  active,
  streaming,
  isStop,
}: ScheduledRunRowProps) {
  const { id, title, scheduledRun } = session;
  const { titleRef, ...rename } = useInlineRename(title, (next) =>
    showFailure('renameSession', ipc.renameSession(id, next)),
  );
  const name = scheduledRun?.taskName ?? title;
  const tooltip =
    scheduledRun?.setupError ?? (scheduledRun ? `${name} · ${fullTimestamp(scheduledRun.scheduledFor)}` : title);
  const age = useTimeLabel((now) => scheduledRun && relativeLabel(scheduledRun.scheduledFor, now));
  const tabIndex = isStop ? 0 : -1;

  if (rename.renaming) return <RenamedRow id={id} renaming={rename} ariaLabel="Rename run" />;
  return (
    <div title={tooltip} className={cn(ROW_CLASS, active && ACTIVE_ROW_CLASS)} data-row={id}>
      <button
        ref={titleRef}
        type="button"
        aria-label={`Open run ${name}`}
        aria-current={active || undefined}
        {...rowStopProps(isStop)}
        // The history closes at the first click of a double click, and the second one hits this row.
        onClick={({ detail }) => detail <= 1 && void openChat(id, 'openSession')}
        className={cn(ROW_TITLE_CLASS, 'flex items-center gap-2')}
      >
        {DOTS[runState(session, streaming)]}
        <span className="min-w-0 flex-1 truncate">{name}</span>
        {age && <span className={cn('shrink-0 text-xs text-muted-foreground', UNTIL_ROW_ACTIONS)}>{age}</span>}
      </button>
      <RowActions>
        <RenameAction name={title} tabIndex={tabIndex} onClick={rename.begin} />
        <RowHoverAction
          icon={<Trash2 />}
          title="Delete"
          label={`Delete ${title}`}
          tabIndex={tabIndex}
          onClick={() => showOutcome('deleteSessionTab', 'Deleted', ipc.deleteSessionTab(id))}
        />
      </RowActions>
    </div>
  );
});

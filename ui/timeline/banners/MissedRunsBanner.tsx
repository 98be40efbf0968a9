// Lists missed scheduled runs above a chat. The user can run each of them now or skip it.
import { CalendarClock } from 'lucide-react';
import { useEffect, useId, useLayoutEffect, useRef, useState } from 'react';
import type { MissedRunEntry } from '@/shared/types/scheduledTask';
import { loggableError } from '@/ui/foundation/errorMessage';
import { ipc } from '@/ui/foundation/ipc';
import { Badge } from '@/ui/foundation/kit/Badge';
import { Button } from '@/ui/foundation/kit/Button';
import { oncePerGesture } from '@/ui/foundation/kit/oncePerGesture';
import { SettlingButtons } from '@/ui/foundation/kit/SettlingButtons';
import { fullTimestamp } from '@/ui/foundation/kit/time';
import { useMissedRunsStore } from '@/ui/foundation/stores/missedRunsStore';

const RESOLVE_ERROR = 'Could not resolve the missed run. Try again.';

type RowState = 'idle' | 'in flight' | 'failed';

/** The row disappears when the main process reports that the run has been dealt with. */
function MissedRun({ taskId, taskName, missedAt }: MissedRunEntry) {
  const [state, setState] = useState<RowState>('idle');
  const nameId = useId();

  async function resolve(action: 'run' | 'skip') {
    setState('in flight');
    try {
      await ipc.resolveMissedRun(taskId, action);
      setState('idle');
    } catch (error) {
      console.error('[MissedRunsBanner] failed to resolve missed run', loggableError(error));
      setState('failed');
    }
  }

  const button = (action: 'run' | 'skip') => ({
    size: 'sm' as const,
    disabled: state === 'in flight',
    'aria-describedby': nameId,
    ...oncePerGesture(() => void resolve(action)),
  });
  return (
    <li>
      <div className="flex items-center gap-2">
        <div className="min-w-0 flex-1 sm:flex sm:items-baseline sm:gap-3">
          <p id={nameId} title={taskName} className="truncate sm:flex-1">
            {taskName}
          </p>
          <p className="shrink-0 text-xs text-muted-foreground">{fullTimestamp(missedAt)}</p>
        </div>
        <SettlingButtons className="flex shrink-0 gap-2">
          <Button variant="outline" {...button('run')}>
            Run now
          </Button>
          <Button variant="ghost" {...button('skip')}>
            Skip
          </Button>
        </SettlingButtons>
      </div>
      {state === 'failed' && (
        <p role="alert" className="text-xs text-destructive">
          {RESOLVE_ERROR}
        </p>
      )}
    </li>
  );
}

export function MissedRunsBanner() {
  const entries = useMissedRunsStore((state) => state.entries);
  const loadEntries = useMissedRunsStore((state) => state.loadEntries);
  useEffect(() => {
    loadEntries().catch((error: unknown) =>
      console.error('[MissedRunsBanner] failed to load missed-run entries', loggableError(error)),
    );
  }, [loadEntries]);

  const list = useRef<HTMLUListElement>(null);
  const hadFocus = useRef(false);
  useLayoutEffect(() => {
    // When a focused row disappears, the focus is lost, and the keyboard would start again at the top of the window.
    if (hadFocus.current && document.activeElement === document.body) list.current?.focus();
  }, [entries]);

  if (entries.length === 0) return null;
  return (
    <div className="mx-auto w-full max-w-200 shrink-0 animate-fade-in px-4 pt-3 pb-2">
      <div role="status" className="rounded-xl border border-attention/30 bg-surface shadow-md">
        <div className="flex items-center gap-2 px-4 pt-3 pb-1 font-medium text-attention">
          <CalendarClock aria-hidden />
          Missed scheduled runs
          <Badge variant="warning">{entries.length}</Badge>
        </div>
        <ul
          ref={list}
          tabIndex={-1}
          onFocus={() => void (hadFocus.current = true)}
          onBlur={() => void (hadFocus.current = false)}
          // Keeps the focus in the composer, so that the user can continue typing after a click.
          onMouseDown={(event) => event.preventDefault()}
          className="flex max-h-[30vh] flex-col gap-2 overflow-y-auto pr-2 pb-2 pl-4 outline-none sm:gap-1"
        >
          {entries.map((entry) => (
            <MissedRun key={entry.taskId} {...entry} />
          ))}
        </ul>
      </div>
    </div>
  );
}

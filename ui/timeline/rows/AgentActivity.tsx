// A run of the agent's work. When the run is over, it collapses into one line that says how long it took.
import { memo, useState } from 'react';
import { cn } from '@/ui/foundation/kit/cn';
import type { SessionViewState, TimelineItem } from '@/ui/foundation/session/types';
import { useActiveSession } from '../activeSession';
import type { WorkCardProps } from '../cards/cardParts';
import { Thought } from '../cards/Thought';
import { ToolCall } from '../cards/ToolCall';
import { AnimatedCollapse } from '../controls/AnimatedCollapse';
import { durationPhrase } from '../controls/durationPhrase';
import { ToolCallHeader } from '../controls/ToolCallHeader';
import { useAutoCollapse } from '../controls/useAutoCollapse';
import { itemKey, resolveActiveFollowup } from '../grouping';
import { RowBoundary } from './RowBoundary';

export const WorkRow = memo(function WorkRow({ item, ...props }: WorkCardProps & { item: TimelineItem }) {
  if (item.kind === 'thought') return <Thought messageId={item.id} {...props} />;
  return item.kind === 'tool' ? <ToolCall toolCallId={item.id} {...props} /> : null;
});

interface AgentActivityProps {
  rows: readonly TimelineItem[];
  /** Whether the run has ended. */
  sealed: boolean;
  /** Whether more work of the running turn may follow the run before the agent's next message. */
  mayContinue: boolean;
  entryAnimate?: (item: TimelineItem) => boolean;
}

export function AgentActivity({ rows, sealed, mayContinue, entryAnimate }: AgentActivityProps) {
  const isFoldable = sealed && rows.length > 1;
  const [open, setOpen, markTouched] = useAutoCollapse(isFoldable);
  // Rows that are about to collapse keep their position. They are indented only after the user has expanded them again.
  const [isNested, setNested] = useState(false);
  const Header = mayContinue ? LiveHeader : RunHeader;
  const toggle = () => {
    if (!open) setNested(true);
    setOpen(!open);
  };
  return (
    <div className="flex flex-col">
      {isFoldable && <Header rows={rows} open={open} onToggle={toggle} />}
      <AnimatedCollapse open={!isFoldable || open}>
        <div className={cn('flex flex-col gap-3', isFoldable && 'mt-3', isNested && 'border-l pl-4')}>
          {rows.map((item) => (
            <RowBoundary key={itemKey(item)}>
              <WorkRow item={item} animate={entryAnimate?.(item)} onUserExpand={markTouched} />
            </RowBoundary>
          ))}
        </div>
      </AnimatedCollapse>
    </div>
  );
}

interface HeaderProps {
  rows: readonly TimelineItem[];
  open: boolean;
  onToggle: () => void;
}

/** From the start of the first item to the end of the last. Several can run at the same time, so all of them count. */
function runDurationMs(session: SessionViewState | undefined, rows: readonly TimelineItem[]): number {
  let start = Infinity;
  let end = -Infinity;
  for (const { kind, id } of rows) {
    const { createdAt = NaN, durationMs = 0 } = session?.[kind === 'thought' ? 'thoughts' : 'toolCalls'].get(id) ?? {};
    start = Math.min(start, createdAt);
    end = Math.max(end, createdAt + durationMs);
  }
  return end - start;
}

function RunHeader({ rows, open, onToggle, working = false }: HeaderProps & { working?: boolean }) {
  const duration = durationPhrase(useActiveSession((session) => runDurationMs(session, rows)));
  return (
    <ToolCallHeader open={open} onToggle={onToggle} status={working ? 'running' : 'done'}>
      {working ? 'Working' : 'Worked'} {duration}
    </ToolCallHeader>
  );
}

/** Searches the whole timeline, which the header of a finished run doesn't need. */
function LiveHeader(props: HeaderProps) {
  const last = props.rows.at(-1)!;
  const working = useActiveSession((session) => session !== undefined && resolveActiveFollowup(session, last));
  return <RunHeader {...props} working={working} />;
}

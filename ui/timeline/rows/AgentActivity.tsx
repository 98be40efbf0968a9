// A run of the agent's work. When the run is over, it collapses into one line that says how long it took.
import { memo, useState } from 'react';
import { cn } from '@/ui/foundation/kit/cn';
import { useSessionRow } from '@/ui/foundation/session/modeSession';
import type { TimelineItem } from '@/ui/foundation/session/types';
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

interface Timed {
  createdAt?: number;
  durationMs?: number;
}

const useTimes = ({ kind, id }: TimelineItem): Timed | undefined =>
  useSessionRow(kind === 'thought' ? 'thoughts' : 'toolCalls', id);

/** From the start of the run's first item to the end of its last, which is often the longest. */
function runDurationMs({ createdAt: start }: Timed = {}, { createdAt: last, durationMs = 0 }: Timed = {}) {
  return start !== undefined && last !== undefined && start >= 0 && last >= start
    ? last - start + durationMs
    : undefined;
}

function RunHeader({ rows, open, onToggle, working = false }: HeaderProps & { working?: boolean }) {
  const duration = durationPhrase(runDurationMs(useTimes(rows[0]!), useTimes(rows.at(-1)!)));
  return (
    <ToolCallHeader open={open} onToggle={onToggle} status={working ? 'running' : 'done'}>
      {working ? 'Working' : 'Worked'} {duration}
    </ToolCallHeader>
  );
}

/** Subscribes to the whole session, which the header of a finished run doesn't need. */
function LiveHeader(props: HeaderProps) {
  const last = props.rows.at(-1)!;
  const working = useActiveSession((session) => session !== undefined && resolveActiveFollowup(session, last));
  return <RunHeader {...props} working={working} />;
}

// The small status lines of a conversation: a changed model, a compaction, or why the agent resumed.
import { Layers } from 'lucide-react';
import type { ReactNode } from 'react';
import type { ModelInfo } from '@/shared/types/capabilities';
import { formatCompact } from '@/ui/composer/ContextGauge';
import type { RoutingDecision, TimelineItem } from '@/ui/foundation/session/types';
import { useActiveSession } from '../activeSession';
import { markerLabel, resolveRoutingDecisionLabel } from './labels';

const LINE = 'min-w-0 truncate text-xs text-muted-foreground select-text';

export const TimelineIndicatorRow = ({ icon, children }: { icon: ReactNode; children: ReactNode }) => (
  <div className="flex items-center gap-2">
    <span aria-hidden className="grid size-3.5 shrink-0 place-items-center text-muted-foreground [&_svg]:size-3.5">
      {icon}
    </span>
    <span className={LINE}>{children}</span>
  </div>
);

const RoutingIcon = () => (
  <svg viewBox="0 0 12 12" fill="currentColor">
    <path
      fillRule="evenodd"
      d="M6 0a6 6 0 1 1 0 12A6 6 0 0 1 6 0Zm.4 3.3 1.9 2H3v1.4h5.3l-1.9 2 1 .9L10.5 6 7.4 2.4Z"
    />
  </svg>
);

export const RoutingDecisionRow = ({
  decision,
  models,
}: {
  decision: RoutingDecision;
  models: readonly ModelInfo[];
}) => (
  <TimelineIndicatorRow icon={<RoutingIcon />}>
    {resolveRoutingDecisionLabel(models, decision.requestedModelId, decision.routedModelId)}
  </TimelineIndicatorRow>
);

export function CompactionRow({ item }: { item: TimelineItem & { kind: 'compaction' } }) {
  const from = item.tokensBefore === undefined ? '' : ` from ${formatCompact(item.tokensBefore)} tokens`;
  return <TimelineIndicatorRow icon={<Layers />}>{`Compacted conversation${from}.`}</TimelineIndicatorRow>;
}

/** Marks the place where the agent resumed by itself. */
export function ResumeReasonMarker() {
  const commands = useActiveSession((session) => session?.backgroundWakeCommands);
  return commands && <div className={LINE}>{markerLabel(commands)}</div>;
}

// How much of the agent's context window the session fills.
import type { SessionUsage } from '@/shared/types/session';
import { Tooltip } from '@/ui/foundation/kit/Tooltip';

const RADIUS = 7.5;
/** The share is a slice inside the ring, since an arc on it looks like a spinner: a stroke that reaches the centre. */
const SLICE_RADIUS = 2.75;
const CIRCUMFERENCE = 2 * Math.PI * SLICE_RADIUS;

const percent = new Intl.NumberFormat('en-US', { style: 'percent', maximumFractionDigits: 0 });
const compact = new Intl.NumberFormat('en-US', { notation: 'compact', maximumFractionDigits: 1 });

/** A token count in few characters: 950, 12.3K, 1.2M. */
export const formatCompact = (count: number): string => compact.format(count);

const isKnown = (usage: SessionUsage | undefined): usage is SessionUsage =>
  usage !== undefined &&
  Number.isFinite(usage.used) &&
  Number.isFinite(usage.size) &&
  usage.used >= 0 &&
  usage.size > 0;

const Ring = (props: React.SVGProps<SVGCircleElement>) => (
  <circle cx={10} cy={10} r={RADIUS} fill="none" stroke="currentColor" strokeWidth={1.25} {...props} />
);

export function ContextGauge({ usage }: { usage: SessionUsage | undefined }) {
  if (!isKnown(usage)) {
    return (
      <svg
        aria-hidden
        viewBox="0 0 20 20"
        data-empty
        className="mx-1 size-5 shrink-0 @max-xs:hidden text-muted-foreground/40"
      >
        <Ring />
      </svg>
    );
  }
  const ratio = usage.used / usage.size;
  const tokens = `${formatCompact(usage.used)} / ${formatCompact(usage.size)} tokens`;
  return (
    <Tooltip
      content={
        <span className="flex flex-col">
          {`${percent.format(ratio)} context used`}
          <span className="text-muted-foreground">{tokens}</span>
        </span>
      }
    >
      <svg
        role="img"
        aria-label={`${percent.format(ratio)} context used, ${tokens}`}
        viewBox="0 0 20 20"
        className="mx-1 size-5 shrink-0 @max-xs:hidden text-muted-foreground"
      >
        <Ring />
        <circle cx={10} cy={10} r={2 * SLICE_RADIUS} fill="currentColor" opacity={0.15} />
        {ratio > 0 && (
          <Ring
            strokeDasharray={CIRCUMFERENCE}
            strokeDashoffset={CIRCUMFERENCE * (1 - Math.min(ratio, 1))}
            r={SLICE_RADIUS}
            strokeWidth={2 * SLICE_RADIUS}
            transform="rotate(-90 10 10)"
          />
        )}
      </svg>
    </Tooltip>
  );
}

// Shows how much of the agent's context window the session uses. The tooltip has a button that compacts the
// conversation.
import { useRef, useState, type ReactNode } from 'react';
import type { SessionUsage } from '@/shared/types/session';
import { Button } from '@/ui/foundation/kit/Button';
import { cn } from '@/ui/foundation/kit/cn';
import { oncePerGesture } from '@/ui/foundation/kit/oncePerGesture';
import { Separator } from '@/ui/foundation/kit/Separator';
import { Tooltip } from '@/ui/foundation/kit/Tooltip';

export type CompactionControl =
  | { kind: 'hidden' }
  | { kind: 'compact'; disabled: boolean }
  /** Requested, but not started yet. */
  | { kind: 'compacting' }
  | { kind: 'abort' };

export interface ContextCompaction {
  control: CompactionControl;
  /** A compaction is running or has been requested. */
  inFlight: boolean;
  /** A compaction has just ended without a failure. */
  settled: boolean;
  onCompact(instructions?: string): void;
  onAbort(): void;
}

const RADIUS = 8;
const CIRCUMFERENCE = 2 * Math.PI * RADIUS;
const SWEEP_LENGTH = 8;

const percent = new Intl.NumberFormat('en-US', { style: 'percent', maximumFractionDigits: 0 });
const compact = new Intl.NumberFormat('en-US', { notation: 'compact', maximumFractionDigits: 1 });

/** Shortens a token count, for example to 950, 12.3K or 1.2M. */
export const formatCompact = (count: number): string => compact.format(count);

const isKnown = (usage: SessionUsage | undefined): usage is SessionUsage =>
  usage !== undefined &&
  Number.isFinite(usage.used) &&
  Number.isFinite(usage.size) &&
  usage.used >= 0 &&
  usage.size > 0;

const shareText = ({ used, size }: SessionUsage) => `${percent.format(used / size)} context used`;
const tokensText = ({ used, size }: SessionUsage) => `${formatCompact(used)} / ${formatCompact(size)} tokens`;
const usageAriaLabel = (usage: SessionUsage) => `${shareText(usage)}, ${tokensText(usage)}`;

const hasAction = (compaction: ContextCompaction | undefined): compaction is ContextCompaction =>
  compaction !== undefined && compaction.control.kind !== 'hidden';

/** The action of the button, or undefined while the button is disabled. */
function actionOf({ control, onCompact, onAbort }: ContextCompaction): (() => void) | undefined {
  if (control.kind === 'abort') return onAbort;
  return control.kind === 'compact' && !control.disabled ? () => onCompact() : undefined;
}

interface ContextGaugeProps {
  usage: SessionUsage | undefined;
  compaction?: ContextCompaction;
}

export function ContextGauge({ usage: reported, compaction }: ContextGaugeProps) {
  const usage = isKnown(reported) ? reported : undefined;
  const label = usage && usageAriaLabel(usage);
  const gauge = useRef<SVGSVGElement>(null);
  const [isOpen, setOpen] = useState(false);
  const content = buildTooltipContent(usage, compaction);
  if (isOpen && !content) setOpen(false);
  return (
    <Tooltip
      content={content}
      contentAriaLabel={hasAction(compaction) ? (label ?? 'Context usage') : undefined}
      disableHoverableContent={!hasAction(compaction)}
      open={isOpen}
      // Users who press the gauge are looking for its button, so the tooltip stays open.
      onOpenChange={(next) => setOpen(next || gauge.current?.matches(':active') === true)}
    >
      <svg
        ref={gauge}
        viewBox="0 0 20 20"
        data-context-gauge
        {...(usage ? { role: 'img', 'aria-label': label } : { 'aria-hidden': true, 'data-empty': true })}
        // The focus can't enter a tooltip. Focusing the gauge shows the button, and the gauge handles the keys for it.
        tabIndex={usage && hasAction(compaction) ? 0 : undefined}
        onKeyDown={(event) => {
          if (!compaction || event.repeat || (event.key !== 'Enter' && event.key !== ' ')) return;
          event.preventDefault();
          actionOf(compaction)?.();
        }}
        onMouseDown={(event) => event.preventDefault()}
        onClick={(event) => {
          event.preventDefault();
          setOpen(true);
        }}
        className={cn(
          'box-content size-5 shrink-0 rounded-md p-1 text-accent @max-xs:hidden',
          usage && compaction?.settled && 'animate-settle',
        )}
      >
        <GaugeRing className={usage ? 'text-muted-foreground/30' : 'text-muted-foreground/40'} />
        {usage && (compaction?.inFlight ? <Sweep /> : <UsageArc ratio={Math.min(usage.used / usage.size, 1)} />)}
      </svg>
    </Tooltip>
  );
}

const GaugeRing = (props: React.SVGProps<SVGCircleElement>) => (
  <circle
    cx={10}
    cy={10}
    r={RADIUS}
    fill="none"
    stroke="currentColor"
    strokeWidth={2}
    strokeLinecap="round"
    {...props}
  />
);

/** A pointer marks the end of the arc. Without it, a short arc looks like a spinner that has stopped. */
const UsageArc = ({ ratio }: { ratio: number }) =>
  ratio > 0 && (
    <>
      <GaugeRing
        strokeDasharray={CIRCUMFERENCE}
        strokeDashoffset={CIRCUMFERENCE * (1 - ratio)}
        transform="rotate(-90 10 10)"
      />
      <path d="M10 5.2 11.5 10a1.5 1.5 0 0 1-3 0Z" fill="currentColor" transform={`rotate(${ratio * 360} 10 10)`} />
    </>
  );

const Sweep = () => (
  <GaugeRing
    data-sweep
    strokeDasharray={`${SWEEP_LENGTH} ${CIRCUMFERENCE - SWEEP_LENGTH}`}
    className="origin-center animate-spin motion-reduce:hidden"
  />
);

function buildTooltipContent(usage: SessionUsage | undefined, compaction: ContextCompaction | undefined): ReactNode {
  if (!usage && !hasAction(compaction)) return undefined;
  return (
    <div className="flex flex-col">
      {usage && shareText(usage)}
      {usage && <span className="text-muted-foreground">{tokensText(usage)}</span>}
      {usage && hasAction(compaction) && <Separator className="-order-1 mt-1 mb-1.5" />}
      {hasAction(compaction) && <CompactionButton compaction={compaction} />}
    </div>
  );
}

const BUTTON_LABELS = { compact: 'Compact', compacting: 'Compacting…', abort: 'Abort compaction' };

function CompactionButton({ compaction }: { compaction: ContextCompaction }) {
  const { control } = compaction;
  const action = actionOf(compaction);
  if (control.kind === 'hidden') return null;
  return (
    <Button
      variant="outline"
      size="xs"
      disabled={!action}
      // Keeps the caret in the text, where the user may be writing the next prompt.
      onMouseDown={(event) => event.preventDefault()}
      {...oncePerGesture(() => action?.())}
      // Next to the gauge, it would cover the last line of the prompt, where a click would compact the conversation.
      className="order-first my-1"
    >
      {BUTTON_LABELS[control.kind]}
    </Button>
  );
}

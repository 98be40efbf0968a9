// The frame around an option for a new session, with an explanation at its end.
import { Info } from 'lucide-react';
import type { ReactNode } from 'react';
import { Tooltip } from '@/ui/foundation/kit/Tooltip';

const TOOLTIP_DELAY_MS = 400;

interface ComposerControlPillProps {
  children: ReactNode;
  tooltip: string;
  /** The accessible name of the explanation. */
  tooltipLabel: string;
}

export const ComposerControlPill = ({ children, tooltip, tooltipLabel }: ComposerControlPillProps) => (
  <div className="flex h-7 min-w-0 items-center rounded-full border bg-surface text-muted-foreground">
    {children}
    {/* The explanation may contain a command to copy. */}
    <Tooltip
      content={tooltip}
      contentClassName="max-h-(--radix-tooltip-content-available-height) overflow-y-auto whitespace-pre-wrap select-text"
      delayDuration={TOOLTIP_DELAY_MS}
      disableHoverableContent={false}
    >
      <span
        role="img"
        aria-label={tooltipLabel}
        tabIndex={0}
        className="mr-1 grid size-5 shrink-0 place-items-center rounded-full"
      >
        <Info aria-hidden className="size-3.5" />
      </span>
    </Tooltip>
  </div>
);

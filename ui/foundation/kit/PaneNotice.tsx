// What stands in the middle of a pane that has nothing to show: that it is empty, or why, or that its content loads.
import type { ComponentProps } from 'react';
import { cn } from './cn';
import { announceWhenSeen } from './StatusRegion';

interface PaneNoticeProps extends ComponentProps<'div'> {
  /** Told a moment later, as most things have come by then and the words would only flash. */
  isLoading?: boolean;
}

/** An icon may come first and a button last. */
export const PaneNotice = ({ isLoading, className, ...props }: PaneNoticeProps) => (
  <div
    data-slot="pane-notice"
    onAnimationStart={isLoading ? announceWhenSeen : undefined}
    className={cn(
      'flex h-full min-h-0 flex-1 flex-col items-center justify-center gap-3 p-6 text-center text-sm text-pretty',
      'wrap-anywhere text-muted-foreground [&>.lucide]:size-6',
      isLoading && 'animate-fade-in-late',
      className,
    )}
    {...props}
  />
);

// A message in the middle of a pane that has nothing to show: it is empty, has failed, or is still loading.
import type { ComponentProps } from 'react';
import { cn } from './cn';
import { announceWhenSeen } from './StatusRegion';

interface PaneNoticeProps extends ComponentProps<'div'> {
  /** Shows the text after a delay, because most content loads sooner and the text would only flash. */
  isDelayed?: boolean;
}

/** An icon may come first and a button last. */
export const PaneNotice = ({ isDelayed, className, ...props }: PaneNoticeProps) => (
  <div
    data-slot="pane-notice"
    onAnimationStart={isDelayed ? announceWhenSeen : undefined}
    className={cn(
      'flex h-full min-h-0 flex-1 flex-col items-center justify-center gap-3 p-6 text-center text-sm text-pretty',
      'wrap-anywhere text-muted-foreground [&>.lucide]:size-6',
      isDelayed && 'animate-fade-in-late',
      className,
    )}
    {...props}
  />
);

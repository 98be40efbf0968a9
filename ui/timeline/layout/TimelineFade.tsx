// A band that fades text into the background at the edge of a scroller.
import { cn } from '@/ui/foundation/kit/cn';

interface TimelineFadeProps {
  /** The direction in which the band becomes transparent. */
  direction: 'down' | 'up';
  className?: string;
}

/** It can't be selected. Otherwise a selection could end here, and include the buttons before it. */
export const TimelineFade = ({ direction, className }: TimelineFadeProps) => (
  <div
    aria-hidden
    className={cn(
      'pointer-events-none h-4 select-none from-background from-[18.2%] to-transparent',
      direction === 'down' ? 'bg-linear-to-b' : 'bg-linear-to-t',
      className,
    )}
  />
);

// A band in which text fades into the background, at the edge of what scrolls below it.
import { cn } from '@/ui/foundation/kit/cn';

interface TimelineFadeProps {
  /** Where it fades to. */
  direction: 'down' | 'up';
  className?: string;
}

export const TimelineFade = ({ direction, className }: TimelineFadeProps) => (
  <div
    aria-hidden
    className={cn(
      'pointer-events-none h-4 from-background from-[18.2%] to-transparent',
      direction === 'down' ? 'bg-linear-to-b' : 'bg-linear-to-t',
      className,
    )}
  />
);

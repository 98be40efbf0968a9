// A region whose height is animated when it opens and closes. Its content isn't mounted before it first opens.
import { useEffect, useState, type ReactNode } from 'react';
import { cn } from '@/ui/foundation/kit/cn';
import { prefersReducedMotion } from '@/ui/foundation/kit/reducedMotion';

/** A little longer than the transition. */
const CLOSED_AFTER_MS = 250;

interface AnimatedCollapseProps {
  open: boolean;
  /** Keeps the content mounted while the region is closed, so that typed text isn't lost. */
  keepMounted?: boolean;
  /** For the `aria-controls` of the button that opens the region. */
  id?: string;
  children: ReactNode;
}

export function AnimatedCollapse({ open, keepMounted = false, id, children }: AnimatedCollapseProps) {
  // A region that is open from the start appears without an animation; opening it later is animated.
  const [grows, setGrows] = useState(!open);
  if (!open && !grows) setGrows(true);
  const [lingers, setLingers] = useState(open);
  if (open && !lingers) setLingers(true);

  useEffect(() => {
    if (open || keepMounted || !lingers) return undefined;
    const timer = setTimeout(() => setLingers(false), prefersReducedMotion() ? 0 : CLOSED_AFTER_MS);
    return () => clearTimeout(timer);
  }, [open, keepMounted, lingers]);

  if (!open && !lingers) return null;
  return (
    <div
      id={id}
      inert={!open}
      aria-hidden={!open || undefined}
      className={cn(
        'grid grid-cols-[minmax(0,1fr)] transition-[grid-template-rows] duration-150 ease-out',
        open ? 'grid-rows-[1fr]' : 'grid-rows-[0fr]',
        grows && 'starting:grid-rows-[0fr]',
      )}
    >
      {/* While the region is open, the margin keeps the outline of a focused element at its edge visible. */}
      <div className={cn('min-h-0', open ? 'overflow-clip [overflow-clip-margin:4px]' : 'overflow-hidden')}>
        {children}
      </div>
    </div>
  );
}

// A region that opens and closes with its height. What it holds is not built before it first opens.
import { useEffect, useState, type ReactNode } from 'react';
import { cn } from '@/ui/foundation/kit/cn';
import { prefersReducedMotion } from '@/ui/foundation/kit/reducedMotion';

/** A little more than the transition takes. */
const CLOSED_AFTER_MS = 250;

interface AnimatedCollapseProps {
  open: boolean;
  /** Keeps the content while closed, so that what was typed in it survives. */
  keepMounted?: boolean;
  /** For the `aria-controls` of the button that opens it. */
  id?: string;
  children: ReactNode;
}

export function AnimatedCollapse({ open, keepMounted = false, id, children }: AnimatedCollapseProps) {
  // What is open from the start is simply there; each later opening grows.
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
      {/* What has the focus at an edge keeps its outline, while the region is open. */}
      <div className={cn('min-h-0', open ? 'overflow-clip [overflow-clip-margin:4px]' : 'overflow-hidden')}>
        {children}
      </div>
    </div>
  );
}

// A region that opens and closes with its height. What it holds is not built before it first opens.
import { useEffect, useState, type ReactNode } from 'react';
import { prefersReducedMotion } from './reducedMotion';

/** The transition takes 150 ms; some ends of transitions are never reported. */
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
  const [wasOpen, setWasOpen] = useState(open);
  const [everOpen, setEverOpen] = useState(open);
  const [mounted, setMounted] = useState(open);
  const [expanded, setExpanded] = useState(open);

  if (open !== wasOpen) {
    setWasOpen(open);
    setExpanded(false);
    if (open) {
      setEverOpen(true);
      setMounted(true);
    } else if (!expanded || prefersReducedMotion()) {
      setMounted(false);
    }
  }

  useEffect(() => {
    if (open) {
      const frame = requestAnimationFrame(() => setExpanded(true));
      return () => cancelAnimationFrame(frame);
    }
    const timer = setTimeout(() => setMounted(false), CLOSED_AFTER_MS);
    return () => clearTimeout(timer);
  }, [open]);

  const isKept = keepMounted && everOpen;
  if (!mounted && !isKept) return null;
  return (
    <div
      id={id}
      className="timeline-collapse"
      data-expanded={expanded}
      inert={!open}
      aria-hidden={!open || undefined}
      onTransitionEnd={(event) => event.target === event.currentTarget && !open && setMounted(false)}
    >
      <div>{children}</div>
    </div>
  );
}

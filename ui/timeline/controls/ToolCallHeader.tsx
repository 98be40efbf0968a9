// The header of a card with the agent's work. It expands the card if there is more to see.
import { ChevronRight } from 'lucide-react';
import type { ReactNode } from 'react';
import type { ToolStateStatus } from '@/ui/foundation/session/types';
import { cn } from '@/ui/foundation/kit/cn';

interface ToolCallHeaderProps {
  open: boolean;
  onToggle: () => void;
  status: ToolStateStatus;
  expandable?: boolean;
  children: ReactNode;
}

const LINE = 'flex max-w-full items-center gap-2 text-left text-sm';

export function ToolCallHeader({ open, onToggle, status, expandable = true, children }: ToolCallHeaderProps) {
  const colour = status === 'running' ? 'text-foreground' : 'text-muted-foreground';
  if (!expandable) return <div className={cn(LINE, colour)}>{children}</div>;
  return (
    <button
      type="button"
      aria-expanded={open}
      onClick={onToggle}
      className={cn(LINE, colour, 'rounded-sm transition-colors hover:text-foreground aria-expanded:text-foreground')}
    >
      {children}
      <ChevronRight
        aria-hidden
        className={cn('-ml-1 size-3.5 transition-transform duration-150', open && 'rotate-90')}
      />
    </button>
  );
}

// A line at the top of the composer that counts something and expands into a list.
import { ChevronDown } from 'lucide-react';
import { useId, useState, type ReactNode } from 'react';
import { cn } from '@/ui/foundation/kit/cn';
import { movesButtons } from '@/ui/foundation/kit/SettlingButtons';
import { USER_CONTENT } from '@/ui/foundation/telemetry/capture/testIds';
import { fadedEdges, useScrollShadow } from '../layout/useScrollShadow';

interface HeaderListProps {
  summary: string;
  /** The list's accessible name. */
  label: string;
  /** The rows, mounted only while the list is open. */
  children: ReactNode;
}

export function HeaderList({ summary, label, children }: HeaderListProps) {
  const [isOpen, setOpen] = useState(false);
  const listId = useId();
  const { ref, state } = useScrollShadow<HTMLUListElement>();
  return (
    <div ref={movesButtons} className="border-b px-2 py-1.5 text-sm">
      <button
        type="button"
        aria-expanded={isOpen}
        aria-controls={isOpen ? listId : undefined}
        onClick={() => setOpen(!isOpen)}
        className={cn(
          'flex h-6 max-w-full items-center gap-1.5 rounded-md px-2 text-muted-foreground',
          'transition-colors hover:bg-hover hover:text-foreground',
        )}
      >
        <span className="truncate">{summary}</span>
        <ChevronDown aria-hidden className={cn('size-3 transition-transform', !isOpen && 'rotate-180')} />
      </button>
      {isOpen && (
        <ul
          {...USER_CONTENT}
          ref={ref}
          id={listId}
          tabIndex={0}
          aria-label={label}
          {...fadedEdges(state)}
          className="mt-1 max-h-[min(12rem,35vh)] overflow-y-auto low:max-h-[20vh]"
        >
          {children}
        </ul>
      )}
    </div>
  );
}

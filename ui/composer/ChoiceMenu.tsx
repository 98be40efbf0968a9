// A choice in the composer's toolbar: a quiet button with the value in force, and the menu that it opens.
import { Check, ChevronDown } from 'lucide-react';
import { useRef, useState } from 'react';
import { cn } from '@/ui/foundation/kit/cn';
import {
  DropdownMenu,
  DropdownMenuContent,
  DropdownMenuItem,
  DropdownMenuTrigger,
} from '@/ui/foundation/kit/DropdownMenu';
import { keepNewFocus } from '@/ui/foundation/kit/keepNewFocus';
import { Tooltip } from '@/ui/foundation/kit/Tooltip';

export interface Choice {
  id: string;
  label: string;
  description?: string;
  disabled?: boolean;
}

interface ChoiceMenuProps {
  label: string;
  title: string;
  choices: readonly Choice[];
  value: string;
  onChange?(id: string): void;
  disabled?: boolean;
  /** Why the choice does not hold yet. */
  pendingHint?: string;
  className?: string;
}

export function ChoiceMenu({
  label,
  title,
  choices,
  value,
  onChange,
  disabled = false,
  pendingHint,
  className,
}: ChoiceMenuProps) {
  const { isOpen, setOpen } = useDropdownOpenState(disabled);
  /** What had the focus when the pointer opened the menu. On the button, a typed blank would open it again. */
  const cameFrom = useRef<Element>(null);

  function returnFocus(event: Event) {
    const field = cameFrom.current;
    cameFrom.current = null;
    if (document.activeElement === document.body && field instanceof HTMLElement) field.focus({ preventScroll: true });
    keepNewFocus(event);
  }

  return (
    // The page stays usable beside the menu: a click in the text closes it and sets the caret.
    <DropdownMenu modal={false} open={isOpen} onOpenChange={setOpen}>
      <Tooltip content={pendingHint ?? title} open={pendingHint ? undefined : false}>
        <DropdownMenuTrigger
          type="button"
          disabled={disabled}
          title={pendingHint ? undefined : title}
          onPointerDown={() => (cameFrom.current ??= document.activeElement)}
          className={cn(
            'group flex h-7 min-w-16 items-center gap-1 rounded-md px-2 text-muted-foreground transition-colors',
            '@max-xs:min-w-0 @max-xs:gap-0.5 @max-xs:overflow-hidden @max-xs:px-1',
            'hover:bg-hover hover:text-foreground disabled:pointer-events-none disabled:opacity-50',
            'aria-expanded:bg-selected aria-expanded:text-foreground',
            className,
          )}
        >
          <span className={cn('truncate', pendingHint && 'opacity-70')}>{label}</span>
          <ChevronDown aria-hidden className="size-3 transition-transform group-aria-expanded:rotate-180" />
        </DropdownMenuTrigger>
      </Tooltip>
      <DropdownMenuContent
        align="start"
        onCloseAutoFocus={returnFocus}
        className="max-h-[min(240px,var(--radix-dropdown-menu-content-available-height))] max-w-[min(24rem,calc(100vw-2rem))]"
      >
        {choices.map((choice) => {
          const isChosen = choice.id === value;
          return (
            <DropdownMenuItem
              key={choice.id}
              disabled={choice.disabled}
              aria-current={isChosen || undefined}
              onSelect={() => !isChosen && onChange?.(choice.id)}
            >
              <span className="min-w-0 flex-1">
                <span className="block truncate font-medium">{choice.label}</span>
                {choice.description && (
                  <span className="block text-xs text-pretty text-muted-foreground">{choice.description}</span>
                )}
              </span>
              <Check aria-hidden className={cn('size-3.5', !isChosen && 'invisible')} />
            </DropdownMenuItem>
          );
        })}
      </DropdownMenuContent>
    </DropdownMenu>
  );
}

/** A menu that is disabled closes, and does not open again by itself. */
function useDropdownOpenState(disabled: boolean) {
  const [isOpen, setOpen] = useState(false);
  if (disabled && isOpen) setOpen(false);
  return { isOpen: isOpen && !disabled, setOpen };
}

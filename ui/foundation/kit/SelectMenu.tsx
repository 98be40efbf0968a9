// A single choice from a list that opens below the field.
import { ChevronDown } from 'lucide-react';
import { cn } from './cn';
import { DropdownMenu, DropdownMenuContent, DropdownMenuItem, DropdownMenuTrigger } from './DropdownMenu';
import { FIELD } from './menuClasses';

export interface SelectOption {
  id: string;
  label: string;
  description?: string;
}

interface SelectMenuProps {
  value: string | null | undefined;
  onChange: (id: string) => void;
  options: readonly SelectOption[];
  disabled?: boolean;
  ariaLabel?: string;
  placeholder?: string;
  testId?: string;
}

export function SelectMenu({
  value,
  onChange,
  options,
  disabled,
  ariaLabel,
  placeholder = 'Select…',
  testId,
}: SelectMenuProps) {
  const selected = options.find(({ id }) => id === value);
  const text = selected?.label ?? placeholder;
  const part = (name: string) => testId && `${testId}-${name}`;
  return (
    <DropdownMenu>
      <DropdownMenuTrigger
        type="button"
        className={cn(FIELD, 'group')}
        disabled={disabled}
        aria-label={ariaLabel}
        aria-description={ariaLabel && text}
        data-testid={part('trigger')}
      >
        <span className={cn('min-w-0 flex-1 truncate', !selected && 'text-muted-foreground')}>{text}</span>
        <ChevronDown
          aria-hidden
          className="size-3.5 text-muted-foreground transition-transform group-data-[state=open]:rotate-180"
        />
      </DropdownMenuTrigger>
      <DropdownMenuContent
        align="start"
        className={cn(
          'max-h-[min(240px,var(--radix-dropdown-menu-content-available-height))]',
          'min-w-(--radix-dropdown-menu-trigger-width) max-w-100',
        )}
        data-testid={part('menu')}
      >
        {options.map(({ id, label, description }) => (
          <DropdownMenuItem
            key={id}
            onSelect={() => onChange(id)}
            data-testid={part(`option-${id}`)}
            className="flex-col items-stretch gap-0"
          >
            <span className="truncate">{label}</span>
            {description && <span className="text-xs text-muted-foreground">{description}</span>}
          </DropdownMenuItem>
        ))}
      </DropdownMenuContent>
    </DropdownMenu>
  );
}

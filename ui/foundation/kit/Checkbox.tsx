// A native checkbox, styled like the other controls.
import { Check } from 'lucide-react';
import type { ComponentProps } from 'react';
import { cn } from './cn';

interface CheckboxProps extends Omit<ComponentProps<'input'>, 'type' | 'onChange'> {
  checked: boolean;
  onCheckedChange?: (checked: boolean) => void;
}

export function Checkbox({ checked, onCheckedChange, className, ...props }: CheckboxProps) {
  return (
    <span data-slot="checkbox" className="relative inline-grid size-4 shrink-0 place-items-center">
      <input
        type="checkbox"
        checked={checked}
        onChange={(event) => onCheckedChange?.(event.target.checked)}
        className={cn(
          'size-4 appearance-none rounded-sm border border-faint bg-surface transition-colors',
          'hover:border-muted-foreground checked:border-accent checked:bg-accent',
          'disabled:pointer-events-none disabled:opacity-50',
          className,
        )}
        {...props}
      />
      {checked && <Check aria-hidden className="pointer-events-none absolute size-3 stroke-3 text-on-accent" />}
    </span>
  );
}
Checkbox.displayName = 'Checkbox';

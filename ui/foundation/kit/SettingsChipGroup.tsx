// A choice between a few options, shown as a row of chips.
import type { ReactNode } from 'react';
import { cn } from './cn';

export interface ChipOption<Value extends string> {
  value: Value;
  label: string;
  icon?: ReactNode;
  testId?: string;
}

interface SettingsChipGroupProps<Value extends string> {
  /** The radio group's name; unique on the page. */
  name: string;
  /** The group's accessible name. */
  label: string;
  value: Value;
  options: readonly ChipOption<Value>[];
  onChange: (value: Value) => void;
  disabled?: boolean;
}

export function SettingsChipGroup<Value extends string>({
  name,
  label,
  value,
  options,
  onChange,
  disabled = false,
}: SettingsChipGroupProps<Value>) {
  return (
    <div
      data-slot="settings-chip-group"
      role="radiogroup"
      aria-label={label}
      aria-disabled={disabled || undefined}
      className={cn('flex flex-wrap gap-2', disabled && 'pointer-events-none opacity-50')}
    >
      {options.map((option) => (
        <label
          key={option.value}
          className={cn(
            'relative inline-flex h-8 items-center gap-2 rounded-md border px-3 text-muted-foreground transition-colors',
            'hover:bg-hover hover:text-foreground',
            // The label reserves room for its medium weight, so that choosing a chip doesn't move anything.
            'has-checked:border-accent has-checked:bg-accent-soft has-checked:font-medium has-checked:text-foreground',
            'has-focus-visible:outline-2 has-focus-visible:outline-offset-1 has-focus-visible:outline-accent',
          )}
        >
          <input
            type="radio"
            className="sr-only"
            name={name}
            value={option.value}
            checked={option.value === value}
            // Only the chosen chip is a Tab stop, as in any radio group. Set this explicitly, because a dialog has to
            // find its last Tab stop to keep the focus inside.
            tabIndex={option.value === value ? 0 : -1}
            onChange={() => onChange(option.value)}
            disabled={disabled}
            data-testid={option.testId}
          />
          {option.icon}
          <span className="inline-grid">
            {option.label}
            <span aria-hidden className="invisible h-0 overflow-hidden font-medium">
              {option.label}
            </span>
          </span>
        </label>
      ))}
    </div>
  );
}

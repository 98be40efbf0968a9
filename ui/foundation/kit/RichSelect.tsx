// A picker for one or several choices, each with a description.
import { Check, ChevronDown } from 'lucide-react';
import { Popover } from 'radix-ui';
import { useState, type ReactElement, type SyntheticEvent } from 'react';
import { cn } from './cn';
import { FIELD } from './menuClasses';
import { PopoverContent } from './PopoverContent';

export interface RichSelectOption {
  /** Unique within one picker. */
  id: string;
  label: string;
  /** Shown before the label. */
  icon?: ReactElement;
  desc?: string;
  disabled?: boolean;
  /** Set for a value that is no longer offered: it can be removed, but not chosen. */
  unavailable?: boolean;
}

type Choice =
  | { mode: 'single'; value: string; onValueChange: (id: string) => void }
  | { mode: 'multi'; value: readonly string[]; onValueChange: (ids: string[]) => void };

type RichSelectProps = Choice & {
  options: readonly RichSelectOption[];
  placeholder?: string;
  disabled?: boolean;
  ariaLabel?: string;
  className?: string;
};

function displayText({ mode, value, options, placeholder = '' }: RichSelectProps): { text: string; muted: boolean } {
  const labelOf = (id: string) => options.find((option) => option.id === id)?.label;
  if (mode === 'multi') {
    return value.length === 0
      ? { text: placeholder, muted: true }
      : { text: value.map((id) => labelOf(id) ?? id).join(', '), muted: false };
  }
  const label = labelOf(value);
  return label === undefined ? { text: value || placeholder, muted: true } : { text: label, muted: false };
}

/** Prevents a dialog around the field from handling events in the open list. */
const stopPropagation = (event: SyntheticEvent) => event.stopPropagation();

export function RichSelect(props: RichSelectProps) {
  const { options, disabled, ariaLabel, className } = props;
  const [open, setOpen] = useState(false);
  const { text, muted } = displayText(props);
  const chosen = props.mode === 'single' ? options.find(({ id }) => id === props.value) : undefined;

  const isSelected = (id: string) => (props.mode === 'single' ? props.value === id : props.value.includes(id));

  function pick(id: string): void {
    const option = options.find((candidate) => candidate.id === id);
    if (!option || option.disabled) return;
    if (props.mode === 'single') {
      props.onValueChange(id);
      setOpen(false);
    } else if (isSelected(id)) {
      props.onValueChange(props.value.filter((selected) => selected !== id));
    } else if (!option.unavailable) {
      props.onValueChange([...props.value, id]);
    }
  }

  return (
    <Popover.Root open={open} onOpenChange={setOpen}>
      <Popover.Trigger
        type="button"
        aria-haspopup="listbox"
        aria-label={ariaLabel}
        aria-description={ariaLabel && text}
        disabled={disabled}
        className={cn(FIELD, 'group', className)}
      >
        {chosen?.icon}
        <span className={cn('min-w-0 flex-1 truncate', muted && 'text-muted-foreground')}>{text || '\u00a0'}</span>
        <ChevronDown
          aria-hidden
          className="size-3.5 text-muted-foreground transition-transform group-data-[state=open]:rotate-180"
        />
      </Popover.Trigger>
      <PopoverContent
        onWheel={stopPropagation}
        onPointerDown={stopPropagation}
        className="max-h-70 w-(--radix-popover-trigger-width) min-w-48"
      >
        <div
          role="listbox"
          aria-label={ariaLabel}
          aria-multiselectable={props.mode === 'multi' || undefined}
          className="flex flex-col gap-px"
        >
          {options.map((option) => (
            <RichSelectOptionRow
              key={option.id}
              option={option}
              mode={props.mode}
              selected={isSelected(option.id)}
              onSelect={pick}
            />
          ))}
        </div>
      </PopoverContent>
    </Popover.Root>
  );
}

interface RichSelectOptionRowProps {
  option: RichSelectOption;
  mode: Choice['mode'];
  selected: boolean;
  onSelect: (id: string) => void;
}

export function RichSelectOptionRow({ option, mode, selected, onSelect }: RichSelectOptionRowProps) {
  const { id, label, icon, desc, disabled, unavailable } = option;
  return (
    <button
      type="button"
      role="option"
      aria-selected={selected}
      aria-disabled={disabled || undefined}
      onClick={() => onSelect(id)}
      className={cn(
        'flex w-full items-start gap-2 rounded-md px-2 py-1 text-left',
        // A server may have hundreds of tools.
        mode === 'multi' && '[contain-intrinsic-size:auto_2.5rem] [content-visibility:auto]',
        selected && 'bg-selected',
        disabled ? 'cursor-not-allowed opacity-50' : 'hover:bg-selected focus-visible:bg-selected',
        unavailable && !disabled && 'opacity-50',
      )}
    >
      {mode === 'multi' && (
        <span
          aria-hidden
          className={cn(
            'mt-0.5 grid size-4 shrink-0 place-items-center rounded-sm border border-faint',
            selected && 'border-accent bg-accent text-on-accent',
          )}
        >
          {selected && <Check className="size-3 stroke-3" />}
        </span>
      )}
      {icon && <span className="flex h-5 items-center">{icon}</span>}
      <span className="min-w-0 flex-1">
        <span className={cn('block truncate font-medium', (disabled || unavailable) && 'text-muted-foreground')}>
          {label}
          {unavailable && <span className="font-normal"> (unavailable)</span>}
        </span>
        {desc && <span className="line-clamp-3 text-xs wrap-anywhere text-muted-foreground">{desc}</span>}
      </span>
      {mode === 'single' && <Check aria-hidden className={cn('mt-0.5', !selected && 'invisible')} />}
    </button>
  );
}

// A button that shows only an icon, with its name as a tooltip.
import type { ComponentProps, ReactElement } from 'react';
import { cn } from './cn';
import { Tooltip } from './Tooltip';

const TOOLTIP_DELAY_MS = 800;

interface IconButtonProps extends Omit<ComponentProps<'button'>, 'children' | 'type'> {
  /** The accessible name, and the tooltip's text. */
  label: string;
  icon: ReactElement;
  size?: 'sm' | 'md';
  /** Turned off if the button opens a menu. */
  withTooltip?: boolean;
}

export function IconButton({
  label,
  icon,
  size = 'md',
  withTooltip = true,
  disabled,
  className,
  ...props
}: IconButtonProps) {
  const button = (
    <button
      {...props}
      type="button"
      aria-label={label}
      disabled={disabled}
      className={cn(
        'inline-grid shrink-0 place-items-center rounded-md text-muted-foreground transition-colors',
        'enabled:hover:bg-hover enabled:hover:text-foreground data-[state=open]:bg-selected',
        'data-[state=open]:text-foreground disabled:opacity-30',
        size === 'sm' ? 'size-6' : 'p-2',
        className,
      )}
    >
      {icon}
    </button>
  );
  if (disabled || !withTooltip) return button;
  return (
    <Tooltip content={label} delayDuration={TOOLTIP_DELAY_MS}>
      {button}
    </Tooltip>
  );
}

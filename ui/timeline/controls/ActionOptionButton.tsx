// One of the answers on a request card.
import type { ComponentProps, ReactNode } from 'react';
import { Button } from '@/ui/foundation/kit/Button';
import { cn } from '@/ui/foundation/kit/cn';

interface ActionOptionButtonProps extends Pick<ComponentProps<'button'>, 'onClick' | 'onKeyDown'> {
  children: ReactNode;
  /** Text that screen readers add to the button's name. */
  description?: string;
  /** Highlights the answer that most users want. */
  primary?: boolean;
  /** Whether this answer is currently chosen. */
  active?: boolean;
  ariaPressed?: boolean;
  dataValue?: string;
  dataKind?: string;
}

export const ActionOptionButton = ({
  children,
  description,
  primary,
  active,
  ariaPressed,
  dataValue,
  dataKind,
  ...handlers
}: ActionOptionButtonProps) => (
  <Button
    variant="outline"
    size="sm"
    {...handlers}
    aria-description={description}
    aria-pressed={ariaPressed}
    data-active={active || undefined}
    data-value={dataValue}
    data-kind={dataKind}
    className={cn(
      'h-auto min-h-8 shrink justify-start px-3 py-1.5 text-left wrap-anywhere whitespace-normal',
      'border-transparent bg-selected hover:bg-foreground/13',
      active && 'bg-foreground/17',
      primary && 'bg-accent text-on-accent hover:bg-accent/92',
    )}
  >
    {children}
  </Button>
);

// The button, in its variants and sizes.
import { Slot } from 'radix-ui';
import type { ComponentProps } from 'react';
import { cn } from './cn';

const VARIANTS = {
  default: 'bg-accent text-on-accent hover:bg-accent/92 active:bg-accent/80',
  outline: 'border border-border-emphasis text-foreground hover:bg-hover active:bg-selected',
  secondary: 'bg-selected text-foreground hover:bg-foreground/13 active:bg-foreground/17',
  ghost: 'text-foreground hover:bg-hover active:bg-selected',
  destructive: 'bg-destructive text-on-destructive hover:bg-destructive/88 active:bg-destructive/80',
  link: 'text-accent underline-offset-3 hover:underline',
} as const;

const SIZES = {
  default: 'h-8 gap-2 px-3',
  sm: 'h-7 gap-1.5 px-2.5',
  xs: 'h-6 gap-1 px-2 text-xs [&_.lucide]:size-3.5',
  'icon-xs': 'size-6 [&_.lucide]:size-3.5',
} as const;

export type ButtonVariant = keyof typeof VARIANTS;
type ButtonSize = keyof typeof SIZES;

/** The class names of a button, for other elements that must look like one. */
export const buttonVariants = (variant: ButtonVariant = 'default', size: ButtonSize = 'default'): string =>
  cn(
    'inline-flex shrink-0 items-center justify-center rounded-md text-sm font-medium whitespace-nowrap select-none',
    'transition-colors disabled:pointer-events-none disabled:opacity-50',
    'aria-disabled:pointer-events-none aria-disabled:opacity-50',
    SIZES[size],
    VARIANTS[variant],
  );

export interface ButtonProps extends ComponentProps<'button'> {
  variant?: ButtonVariant;
  size?: ButtonSize;
  /** Applies the button's look and attributes to its single child instead. */
  asChild?: boolean;
  /**
   * The action that the button started is still running: clicks are ignored, but the button keeps the focus for another
   * try.
   */
  busy?: boolean;
  testId?: string;
}

export function Button({
  variant = 'default',
  size = 'default',
  asChild = false,
  busy = false,
  testId,
  className,
  ...props
}: ButtonProps) {
  const Element = asChild ? Slot.Root : 'button';
  return (
    <Element
      type={asChild ? undefined : 'button'}
      data-slot="button"
      data-variant={variant}
      data-size={size}
      data-testid={testId}
      className={cn(buttonVariants(variant, size), className)}
      {...props}
      {...(busy && { 'aria-disabled': true, onClick: (event) => event.preventDefault() })}
    />
  );
}

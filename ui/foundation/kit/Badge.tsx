// A word or two in a small pill, such as a type or a state.
import type { ComponentProps } from 'react';
import { cn } from './cn';

const VARIANTS = {
  default: 'bg-accent-soft text-accent',
  secondary: 'bg-hover text-muted-foreground',
  outline: 'border text-muted-foreground',
  success: 'bg-success/10 text-success',
  warning: 'bg-attention/10 text-attention',
  destructive: 'bg-destructive/10 text-destructive',
} as const;

export type BadgeVariant = keyof typeof VARIANTS;

export const Badge = ({
  variant = 'default',
  className,
  ...props
}: ComponentProps<'span'> & { variant?: BadgeVariant }) => (
  <span
    data-slot="badge"
    className={cn(
      'inline-flex h-5 shrink-0 items-center gap-1 rounded-full px-2 text-xs font-medium whitespace-nowrap',
      VARIANTS[variant],
      className,
    )}
    {...props}
  />
);

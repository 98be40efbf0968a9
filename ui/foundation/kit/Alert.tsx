// A box in the flow of a screen that informs, warns or reports a failure.
import type { ComponentProps } from 'react';
import { cn } from './cn';

const alertVariants = {
  default: 'bg-surface text-foreground',
  warning:
    'border-attention/30 bg-[color-mix(in_srgb,var(--attention)_8%,var(--surface))] text-foreground [&>svg]:text-attention',
  destructive: 'border-destructive/30 bg-[color-mix(in_srgb,var(--destructive)_8%,var(--surface))] text-destructive',
} as const;

interface AlertProps extends ComponentProps<'div'> {
  variant?: keyof typeof alertVariants;
}

/** An icon as the first child gets its own narrow column. */
export const Alert = ({ variant = 'default', className, ...props }: AlertProps) => (
  <div
    role="alert"
    data-slot="alert"
    className={cn(
      'grid items-start gap-y-1 rounded-lg border px-3 py-2.5 text-sm has-[>svg]:grid-cols-[16px_1fr] has-[>svg]:gap-x-2.5',
      '[&>svg]:size-4 [&>svg]:translate-y-0.5',
      alertVariants[variant],
      className,
    )}
    {...props}
  />
);

export const AlertDescription = ({ className, ...props }: ComponentProps<'div'>) => (
  <div
    data-slot="alert-description"
    className={cn('col-start-1 min-w-0 text-sm wrap-anywhere [svg~&]:col-start-2', className)}
    {...props}
  />
);

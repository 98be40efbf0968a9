// A section that opens and closes below its heading.
import { Collapsible as Primitive } from 'radix-ui';
import type { ComponentProps } from 'react';
import { cn } from './cn';

export const Collapsible = (props: ComponentProps<typeof Primitive.Root>) => (
  <Primitive.Root data-slot="collapsible" {...props} />
);

interface CollapsibleTriggerProps extends ComponentProps<typeof Primitive.Trigger> {
  testId?: string;
}

/**
 * Contains the label, followed by an indicator. If the last child is an icon, such as a chevron, it rotates when the
 * section opens.
 */
export const CollapsibleTrigger = ({ className, testId, ...props }: CollapsibleTriggerProps) => (
  <Primitive.Trigger
    data-slot="collapsible-trigger"
    data-testid={testId}
    className={cn(
      'flex min-h-8 w-full items-center justify-between gap-2 rounded-md text-left text-sm font-medium',
      '[&>.lucide:last-child]:text-muted-foreground [&>.lucide:last-child]:transition-transform',
      'data-[state=open]:[&>.lucide:last-child]:rotate-180',
      className,
    )}
    {...props}
  />
);

export const CollapsibleContent = ({ className, ...props }: ComponentProps<typeof Primitive.Content>) => (
  <Primitive.Content
    data-slot="collapsible-content"
    className={cn('flex flex-col gap-3 pt-2 data-[state=closed]:hidden data-[state=open]:animate-fade-in', className)}
    {...props}
  />
);

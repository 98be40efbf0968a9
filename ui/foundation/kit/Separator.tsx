// A thin line between two groups. By default, it is hidden from assistive technology.
import { Separator as Primitive } from 'radix-ui';
import type { ComponentProps } from 'react';
import { cn } from './cn';

export const Separator = ({ className, decorative = true, ...props }: ComponentProps<typeof Primitive.Root>) => (
  <Primitive.Root
    data-slot="separator"
    decorative={decorative}
    className={cn('shrink-0 bg-border', props.orientation === 'vertical' ? 'h-full w-px' : 'h-px w-full', className)}
    {...props}
  />
);

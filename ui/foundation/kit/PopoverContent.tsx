// The surface of a popover.
import { Popover } from 'radix-ui';
import type { ComponentProps } from 'react';
import { cn } from './cn';
import { MENU_SURFACE } from './menuClasses';
import { BrowserOverlayGuard } from './overlayGuard';
import { useReturnFocus } from './returnFocus';

export function PopoverContent({ className, children, ...props }: ComponentProps<typeof Popover.Content>) {
  const { remember, returnFocus } = useReturnFocus();
  return (
    <Popover.Portal>
      <Popover.Content
        align="start"
        sideOffset={4}
        collisionPadding={8}
        onCloseAutoFocus={returnFocus}
        className={cn(MENU_SURFACE, className)}
        {...props}
      >
        <BrowserOverlayGuard onOpen={remember} />
        {children}
      </Popover.Content>
    </Popover.Portal>
  );
}

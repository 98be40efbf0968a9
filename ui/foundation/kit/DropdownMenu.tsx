// The dropdown menu and its parts.
import { Check, ChevronRight } from 'lucide-react';
import { DropdownMenu as Primitive } from 'radix-ui';
import type { ComponentProps } from 'react';
import { cn } from './cn';
import { MENU_ITEM, MENU_SURFACE } from './menuClasses';
import { BrowserOverlayGuard } from './overlayGuard';
import { useReturnFocus } from './returnFocus';

interface Inset {
  /** Aligns the entry with checkbox entries. */
  inset?: boolean;
}

/**
 * Beside a composer, use `modal={false}`. A modal menu keeps the focus, so what the user types couldn't continue the text.
 */
export const DropdownMenu = (props: ComponentProps<typeof Primitive.Root>) => (
  <Primitive.Root data-slot="dropdown-menu" {...props} />
);

export const DropdownMenuTrigger = (props: ComponentProps<typeof Primitive.Trigger>) => (
  <Primitive.Trigger data-slot="dropdown-menu-trigger" {...props} />
);

export const DropdownMenuPortal = Primitive.Portal;

export function DropdownMenuContent({
  className,
  children,
  sideOffset = 4,
  onCloseAutoFocus,
  ...props
}: ComponentProps<typeof Primitive.Content>) {
  const { remember, returnFocus } = useReturnFocus();
  return (
    <Primitive.Portal>
      <Primitive.Content
        data-slot="dropdown-menu-content"
        sideOffset={sideOffset}
        collisionPadding={8}
        onCloseAutoFocus={(event) => {
          returnFocus(event);
          onCloseAutoFocus?.(event);
        }}
        // Only a click chooses an entry. By default, releasing the button that opened the menu does too. If the hand had
        // moved a little, that chose the nearest entry, for example “Full access”.
        onPointerUpCapture={(event) => event.preventDefault()}
        className={cn(
          MENU_SURFACE,
          'max-h-(--radix-dropdown-menu-content-available-height) origin-(--radix-dropdown-menu-content-transform-origin)',
          className,
        )}
        {...props}
      >
        <BrowserOverlayGuard onOpen={remember} />
        {children}
      </Primitive.Content>
    </Primitive.Portal>
  );
}

export const DropdownMenuItem = ({ className, inset, ...props }: ComponentProps<typeof Primitive.Item> & Inset) => (
  <Primitive.Item data-slot="dropdown-menu-item" className={cn(MENU_ITEM, inset && 'pl-8', className)} {...props} />
);

/** The last element of an entry: a check mark if the entry is the current choice. */
export const ChoiceMark = ({ isChosen }: { isChosen: boolean }) => (
  <Check aria-hidden className={cn('size-3.5', !isChosen && 'invisible')} />
);

export const DropdownMenuCheckboxItem = ({
  className,
  children,
  ...props
}: ComponentProps<typeof Primitive.CheckboxItem>) => (
  <Primitive.CheckboxItem
    data-slot="dropdown-menu-checkbox-item"
    className={cn(MENU_ITEM, 'pl-8', className)}
    {...props}
  >
    <Primitive.ItemIndicator className="absolute left-2">
      <Check />
    </Primitive.ItemIndicator>
    {children}
  </Primitive.CheckboxItem>
);

export const DropdownMenuLabel = ({ className, inset, ...props }: ComponentProps<typeof Primitive.Label> & Inset) => (
  <Primitive.Label
    data-slot="dropdown-menu-label"
    className={cn('px-2 pt-1.5 pb-1 text-xs text-muted-foreground', inset && 'pl-8', className)}
    {...props}
  />
);

export const DropdownMenuSeparator = ({ className, ...props }: ComponentProps<typeof Primitive.Separator>) => (
  <Primitive.Separator
    data-slot="dropdown-menu-separator"
    className={cn('-mx-1 my-1 h-px bg-selected', className)}
    {...props}
  />
);

export const DropdownMenuSub = (props: ComponentProps<typeof Primitive.Sub>) => (
  <Primitive.Sub data-slot="dropdown-menu-sub" {...props} />
);

/** @public No menu uses it yet. The tag stops the linter from reporting it. */
export const DropdownMenuSubTrigger = ({
  className,
  children,
  inset,
  ...props
}: ComponentProps<typeof Primitive.SubTrigger> & Inset) => (
  <Primitive.SubTrigger
    data-slot="dropdown-menu-sub-trigger"
    className={cn(MENU_ITEM, 'data-[state=open]:bg-selected', inset && 'pl-8', className)}
    {...props}
  >
    {children}
    <ChevronRight className="ml-auto size-3.5" />
  </Primitive.SubTrigger>
);

export const DropdownMenuSubContent = ({
  className,
  children,
  sideOffset = 4,
  ...props
}: ComponentProps<typeof Primitive.SubContent>) => (
  <Primitive.SubContent
    data-slot="dropdown-menu-sub-content"
    sideOffset={sideOffset}
    collisionPadding={8}
    className={cn(MENU_SURFACE, 'max-h-(--radix-dropdown-menu-content-available-height)', className)}
    {...props}
  >
    <BrowserOverlayGuard />
    {children}
  </Primitive.SubContent>
);

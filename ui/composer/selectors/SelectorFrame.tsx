// The common parts of the menus in the composer's toolbar: the button with the current choice, and the menu it opens.
import { ChevronDown } from 'lucide-react';
import { useEffect, useState, type ReactNode } from 'react';
import { cn } from '@/ui/foundation/kit/cn';
import { DropdownMenu, DropdownMenuContent, DropdownMenuTrigger } from '@/ui/foundation/kit/DropdownMenu';
import { WINDOW_MARGIN } from '@/ui/foundation/kit/menuClasses';
import { SEARCHED_SURFACE } from '@/ui/foundation/kit/MenuSearchField';
import { focusConversation } from '@/ui/foundation/kit/returnFocus';
import { Tooltip } from '@/ui/foundation/kit/Tooltip';

/** The button's styles, for menus that have a frame of their own. */
export const SELECTOR_TRIGGER = cn(
  'group flex h-7 min-w-16 items-center gap-1 rounded-md px-2 text-muted-foreground transition-colors',
  '@max-xs:min-w-0 @max-xs:gap-0.5 @max-xs:overflow-hidden @max-xs:px-1',
  'hover:bg-hover hover:text-foreground disabled:pointer-events-none disabled:opacity-50',
  // Doesn't flicker if the menu is disabled only for a moment.
  'disabled:transition-opacity disabled:delay-300',
  'aria-expanded:bg-selected aria-expanded:text-foreground',
);

export interface OpenStateProps {
  /** If this is set, the owner controls whether the menu is open. */
  open?: boolean;
  onOpenChange?(open: boolean): void;
  disabled?: boolean;
}

/** A menu that is disabled closes, and doesn't reopen by itself. */
export function useDropdownOpenState(
  open: boolean | undefined,
  onOpenChange: ((open: boolean) => void) | undefined,
  disabled = false,
) {
  const [ownFlag, setOwnFlag] = useState(false);
  if (disabled && ownFlag) setOwnFlag(false);
  useEffect(() => {
    if (disabled && open) onOpenChange?.(false);
  }, [disabled, open, onOpenChange]);
  return {
    isOpen: !disabled && (open ?? ownFlag),
    setOpen(next: boolean) {
      if (next && disabled) return;
      if (open === undefined) setOwnFlag(next);
      onOpenChange?.(next);
    },
  };
}

export interface TriggerProps {
  icon?: ReactNode;
  label: ReactNode;
  /** The accessible name, if the label alone doesn't say enough. */
  'aria-label'?: string;
  title: string;
  /** Why the choice doesn't apply yet. */
  pendingHint?: string;
  disabled?: boolean;
  className?: string;
}

interface SelectorFrameProps extends TriggerProps {
  isOpen: boolean;
  setOpen(open: boolean): void;
  /** The menu has a search field above its entries. */
  isSearched?: boolean;
  menuClassName?: string;
  children: ReactNode;
}

export function SelectorFrame(props: SelectorFrameProps) {
  const { icon, label, title, pendingHint, disabled, className, isOpen, setOpen, isSearched, menuClassName, children } =
    props;

  return (
    // Not modal, so that the page stays usable: a click in the text closes the menu and places the caret.
    <DropdownMenu modal={false} open={isOpen} onOpenChange={setOpen}>
      <Tooltip content={pendingHint ?? title} open={pendingHint && !isOpen ? undefined : false}>
        <DropdownMenuTrigger
          type="button"
          disabled={disabled}
          aria-label={props['aria-label']}
          title={pendingHint ? undefined : title}
          className={cn(SELECTOR_TRIGGER, className)}
        >
          {icon}
          <span className={cn('truncate', pendingHint && 'opacity-70')}>{label}</span>
          <ChevronDown aria-hidden className="size-3 transition-transform group-aria-expanded:rotate-180" />
        </DropdownMenuTrigger>
      </Tooltip>
      <DropdownMenuContent
        {...(isSearched && SEARCHED_SURFACE)}
        align="start"
        collisionPadding={WINDOW_MARGIN}
        onEscapeKeyDown={(event) => event.isComposing && event.preventDefault()}
        onCloseAutoFocus={(event) => {
          // The user goes on writing, after Escape too. If the button had the focus, a space would open the menu again, and
          // the next words would choose another entry, such as “Full access”.
          if (!event.defaultPrevented) focusConversation();
          if (document.activeElement !== document.body) event.preventDefault();
        }}
        className={cn(
          'max-h-[min(240px,var(--radix-dropdown-menu-content-available-height))] max-w-[min(24rem,calc(100vw-2rem))]',
          // Above the button, the menu covers the text. Whoever meant to click there clicks again, and must not choose
          // “Full access”. So the lower end of the menu ignores clicks at first.
          'after:pointer-events-none after:absolute after:inset-x-0 after:bottom-0 after:h-10',
          'data-[side=top]:after:animate-catch-pointer',
          menuClassName,
        )}
      >
        {children}
      </DropdownMenuContent>
    </DropdownMenu>
  );
}

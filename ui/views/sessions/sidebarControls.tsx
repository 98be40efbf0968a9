// Buttons and row styles shared by the sidebars of all modes.
import { PanelLeft, Plus, Search } from 'lucide-react';
import type { MouseEvent, ReactElement, ReactNode } from 'react';
import { cn } from '@/ui/foundation/kit/cn';
import { IconButton } from '@/ui/foundation/kit/IconButton';
import { oncePerGesture } from '@/ui/foundation/kit/oncePerGesture';
import { swapToggle } from '@/ui/foundation/kit/swapToggle';
import { focusConversation } from '@/ui/foundation/kit/returnFocus';
import { useUiStore } from '@/ui/foundation/stores/uiStore';

/** Keeps the focus in the composer on a click, so that the user can continue typing. */
const keepComposerFocus = (event: MouseEvent): void => event.preventDefault();

interface NewEntityButtonProps {
  label: string;
  onClick(): void;
  active: boolean;
}

export const NewEntityButton = ({ label, onClick, active }: NewEntityButtonProps) => (
  <button
    type="button"
    aria-current={active || undefined}
    onMouseDown={keepComposerFocus}
    onClick={() => {
      onClick();
      // If a new session is already on screen, nothing else would move the focus there.
      focusConversation();
    }}
    className={cn(
      'flex h-7 min-w-0 flex-1 items-center gap-2 rounded-md px-2 font-medium transition-colors',
      active ? 'bg-selected' : 'hover:bg-hover',
    )}
  >
    <Plus />
    <span className="truncate">{label}</span>
  </button>
);

export const SidebarSearchButton = () => (
  <IconButton
    icon={<Search />}
    label="Search sessions"
    onClick={() => useUiStore.getState().setSearchOpen(true)}
    className="size-7 p-0"
  />
);

const toggleSidebar = (event: MouseEvent): void =>
  swapToggle(event, 'data-sidebar-toggle', () => {
    const { activeAppMode, sidebarCollapsed, setSidebarCollapsed } = useUiStore.getState();
    setSidebarCollapsed(activeAppMode, !sidebarCollapsed[activeAppMode]);
  });

const ToggleButton = ({ label }: { label: string }) => (
  <IconButton
    icon={<PanelLeft />}
    label={label}
    data-sidebar-toggle=""
    onMouseDown={keepComposerFocus}
    onClick={toggleSidebar}
    className="size-7 p-0"
  />
);
export const SidebarCollapseButton = () => <ToggleButton label="Collapse sidebar" />;
export const SidebarExpandButton = () => <ToggleButton label="Expand sidebar" />;

/** A row in a sidebar list. The `RowHoverAction`s depend on its `group/row`. */
export const ROW_CLASS =
  'group/row relative flex h-7.5 shrink-0 items-center rounded-md text-muted-foreground transition-colors ' +
  'hover:bg-hover hover:text-foreground ' +
  'has-[>.row-title:focus-visible]:outline-2 has-[>.row-title:focus-visible]:-outline-offset-2 ' +
  'has-[>.row-title:focus-visible]:outline-accent';
export const ACTIVE_ROW_CLASS = 'bg-selected text-foreground hover:bg-selected';
/** The button that fills a row up to its actions. Its focus ring is drawn around the whole row. */
export const ROW_TITLE_CLASS = 'row-title h-full min-w-0 flex-1 px-2 text-left outline-none';

/** Hidden until the row is hovered or focused, but always available to screen readers. */
const WITH_ROW =
  'sr-only group-hover/row:not-sr-only group-has-focus-visible/row:not-sr-only [@media(hover:none)]:not-sr-only';
/** Hidden while the row's actions are visible. */
export const UNTIL_ROW_ACTIONS = 'group-hover/row:hidden group-has-focus-visible/row:hidden';

/** Contains the `RowHoverAction`s at the end of a row. */
export const RowActions = ({ children }: { children: ReactNode }) => (
  <span className="flex items-center group-hover/row:pr-0.5 group-has-focus-visible/row:pr-0.5">{children}</span>
);

interface RowHoverActionProps {
  icon: ReactElement;
  label: string;
  title: string;
  onClick(): void;
  tabIndex?: number;
  isDestructive?: boolean;
}

export function RowHoverAction({ icon, label, title, onClick, tabIndex, isDestructive }: RowHoverActionProps) {
  return (
    <span className={WITH_ROW}>
      <button
        type="button"
        aria-label={label}
        title={title}
        tabIndex={tabIndex}
        {...oncePerGesture(onClick)}
        className={cn(
          'grid size-6 place-items-center rounded-sm text-muted-foreground transition-colors',
          'hover:bg-selected [&_.lucide]:size-3.5',
          isDestructive ? 'hover:text-destructive' : 'hover:text-foreground',
        )}
      >
        {icon}
      </button>
    </span>
  );
}

// Two panes side by side with a divider that the user drags.
import { useDeferredValue, type ReactNode } from 'react';
import { cn } from './cn';
import { useResizablePane, type ResizablePaneOptions } from './useResizablePane';

interface ResizableSplitProps extends Omit<ResizablePaneOptions, 'right'> {
  /** The pane whose width the user sets. */
  primary: ReactNode;
  /** The pane's name in the accessible name of the divider. */
  primaryName: string;
  /** Takes the remaining width. */
  secondary: ReactNode;
  /** The side of the primary pane. */
  side?: 'left' | 'right';
  hideDividerWhenCollapsed?: boolean;
  /** Animates width changes, except while dragging. */
  paneTransition?: boolean;
  className?: string;
  primaryClassName?: string;
  secondaryClassName?: string;
  dividerClassName?: string;
  'data-testid'?: string;
  primaryTestId?: string;
  dividerTestId?: string;
  secondaryTestId?: string;
}

const finite = (value: number) => (Number.isFinite(value) ? Math.round(value) : undefined);

export function ResizableSplit({
  primary,
  primaryName,
  secondary,
  side = 'left',
  hideDividerWhenCollapsed = false,
  paneTransition = true,
  className,
  primaryClassName,
  secondaryClassName,
  dividerClassName,
  'data-testid': testId = 'resizable-split',
  primaryTestId = `${testId}-primary`,
  dividerTestId = `${testId}-divider`,
  secondaryTestId = `${testId}-secondary`,
  ...options
}: ResizableSplitProps) {
  const right = side === 'right';
  const collapsed = options.collapsed ?? false;
  const { containerRef, room, width, minWidth, maxWidth, dragging, onPointerDown, onKeyDown } = useResizablePane({
    ...options,
    right,
  });

  // Don't animate if only the available room has changed, as on the first layout or when the window is resized.
  const moves = useDeferredValue(room) === room && Number.isFinite(room) && paneTransition && !dragging;

  const panes = [
    <div
      key="primary"
      data-resizable-pane=""
      data-testid={primaryTestId}
      inert={collapsed}
      className={cn(
        'relative flex shrink-0 overflow-hidden',
        right ? 'justify-start' : 'justify-end',
        moves && 'transition-[width] duration-200',
        primaryClassName,
      )}
      style={{ width: collapsed ? 0 : width }}
    >
      {/* Keeps its width while the pane opens and closes, so that its content doesn't rewrap during the animation. */}
      <div className="h-full shrink-0 overflow-auto" style={{ width }}>
        {primary}
      </div>
    </div>,
    !(hideDividerWhenCollapsed && collapsed && !dragging) && (
      <div
        key="divider"
        role="separator"
        aria-orientation="vertical"
        aria-label={`Resize ${primaryName}`}
        aria-valuenow={collapsed ? 0 : Math.round(width)}
        aria-valuemin={finite(minWidth)}
        aria-valuemax={finite(maxWidth)}
        tabIndex={0}
        data-testid={dividerTestId}
        onPointerDown={onPointerDown}
        // A click doesn't take the focus, so the user can go on typing.
        onMouseDown={(event) => event.preventDefault()}
        onKeyDown={onKeyDown}
        className={cn(
          'relative z-1 w-1 shrink-0 cursor-col-resize touch-none outline-none',
          'before:absolute before:inset-y-0 before:w-px before:bg-border before:transition-colors',
          'hover:before:w-full hover:before:bg-border-emphasis focus-visible:before:w-full focus-visible:before:bg-accent',
          // Only the line takes up space. The rest overlaps the secondary pane, so that borders in it touch the line.
          right ? '-ml-0.75 before:right-0' : '-mr-0.75 before:left-0',
          // A closed pane needs no dividing line. The handle only appears under the pointer.
          collapsed && (right ? '-ml-1 before:bg-transparent' : '-mr-1 before:bg-transparent'),
          dragging && 'before:w-full before:bg-border-emphasis',
          dividerClassName,
        )}
      />
    ),
    <div
      key="secondary"
      data-testid={secondaryTestId}
      className={cn('relative isolate min-w-0 flex-1', secondaryClassName)}
    >
      {secondary}
    </div>,
  ];

  return (
    <div
      ref={containerRef}
      data-slot="resizable-split"
      data-testid={testId}
      className={cn('flex h-full w-full min-w-0', className)}
    >
      {right ? panes.reverse() : panes}
    </div>
  );
}

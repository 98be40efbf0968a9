// Two panes side by side with a divider that the user drags.
import { useDeferredValue, type ReactNode } from 'react';
import { cn } from './cn';
import { useResizablePane, type ResizablePaneOptions } from './useResizablePane';

interface ResizableSplitProps extends Omit<ResizablePaneOptions, 'right'> {
  /** The pane with a width of its own. */
  primary: ReactNode;
  /** What that pane is called in the name of the divider. */
  primaryName: string;
  /** Takes the rest. */
  secondary: ReactNode;
  /** Where the primary pane stands. */
  side?: 'left' | 'right';
  hideDividerWhenCollapsed?: boolean;
  /** Width changes move smoothly, except while dragging. */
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

  // Taking another room, as when the panes first stand or the window is resized, is no move.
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
      {/* Keeps its width while the pane opens and closes, so that nothing in it wraps anew on the way. */}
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
        onKeyDown={onKeyDown}
        className={cn(
          'relative z-1 w-1 shrink-0 cursor-col-resize touch-none outline-none',
          'before:absolute before:inset-y-0 before:w-px before:bg-border before:transition-colors',
          'hover:before:w-full hover:before:bg-border-emphasis focus-visible:before:w-full focus-visible:before:bg-accent',
          // Lies over the secondary pane but for its line, which the lines in that pane are to meet.
          right ? '-ml-0.75 before:right-0' : '-mr-0.75 before:left-0',
          // Beside a closed pane there is nothing to part; the handle shows under the pointer.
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

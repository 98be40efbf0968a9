// The header of a column. A click sorts by the column, and dragging its right edge changes the width.
import type { Header } from '@tanstack/react-table';
import type { KeyboardEvent } from 'react';
import { cn } from '@/ui/foundation/kit/cn';
import { MIN_COLUMN_WIDTH } from './columnWidths';
import type { GridFeatures, GridRow } from './gridColumns';

const KEYBOARD_STEP = 16;
/** The maximum for screen readers. The user can still drag a column wider. */
const MAX_ANNOUNCED_WIDTH = 2000;

const ariaSortDirection = (direction: 'asc' | 'desc' | false) =>
  direction ? ({ asc: 'ascending', desc: 'descending' } as const)[direction] : undefined;

interface ColumnHeaderProps {
  header: Header<GridFeatures, GridRow, unknown>;
  /** Aligns the text to the right, like the numbers below it. */
  isNumeric: boolean;
}

export function ColumnHeader({ header, isNumeric }: ColumnHeaderProps) {
  const { column } = header;
  const direction = column.getIsSorted();
  const width = column.getSize();
  const startDrag = header.getResizeHandler();

  const onKeyDown = (event: KeyboardEvent) => {
    const step = { ArrowRight: KEYBOARD_STEP, ArrowLeft: -KEYBOARD_STEP }[event.key];
    if (!step) return;
    event.preventDefault();
    column.table.setColumnSizing((sizing) => ({ ...sizing, [column.id]: Math.max(MIN_COLUMN_WIDTH, width + step) }));
  };

  return (
    <th
      scope="col"
      aria-sort={ariaSortDirection(direction)}
      style={{ width }}
      className={cn(
        'relative border-r border-b p-0 align-top font-medium whitespace-pre-wrap',
        isNumeric ? 'text-right' : 'text-left',
      )}
    >
      {/*
        The text of a button can't be selected and copied with the rows, so the title is in the button's label. Selecting
        text in a label doesn't click the button.
      */}
      <label
        // After a click with an unsteady hand or with Shift, some text may be selected too.
        onClick={({ shiftKey }) => {
          if (shiftKey || String(getSelection()).length < 2) getSelection()?.empty();
        }}
        className="inline-block size-full px-3 py-1.5 align-top transition-colors select-text hover:bg-hover"
      >
        {/* Without this element, word processors wouldn't paste the title. */}
        <span className={cn('inline-flex items-start gap-1.5', isNumeric && 'flex-row-reverse')}>
          {column.columnDef.header as string}
          {direction && (
            <svg viewBox="0 0 8 8" aria-hidden className="mt-1.5 size-2 shrink-0 fill-current select-none">
              <path d={direction === 'asc' ? 'M4 1l4 6H0z' : 'M4 7L0 1h8z'} />
            </svg>
          )}
        </span>
        <button
          type="button"
          onClick={column.getToggleSortingHandler()}
          className="pointer-events-none absolute inset-0 -outline-offset-2"
        />
      </label>
      <div
        role="separator"
        aria-orientation="vertical"
        aria-label="Resize column"
        aria-valuenow={width}
        aria-valuemin={MIN_COLUMN_WIDTH}
        aria-valuemax={MAX_ANNOUNCED_WIDTH}
        tabIndex={0}
        onMouseDown={(event) => event.button === 0 && startDrag(event)}
        onTouchStart={startDrag}
        onKeyDown={onKeyDown}
        className="absolute inset-y-0 right-0 w-2 cursor-col-resize touch-none outline-none after:absolute after:inset-y-0 after:right-0 after:w-0.5 after:transition-colors hover:after:bg-border-emphasis focus-visible:after:bg-accent"
      />
    </th>
  );
}

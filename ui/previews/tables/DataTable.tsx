// The grid for all tables. It can be sorted by one column, and its columns can be resized.
import { useTable } from '@tanstack/react-table';
import { memo, useEffect, useMemo, useRef, useState, type CSSProperties } from 'react';
import { copySelection } from '@/ui/foundation/copySelection';
import { cn } from '@/ui/foundation/kit/cn';
import { ColumnHeader } from './ColumnHeader';
import { useContainerWidth } from './columnWidths';
import { isNumericColumn } from './compareCells';
import { gridColumns, gridFeatures, type GridRow } from './gridColumns';
import type { TableModel } from './tableModel';

/** Nobody scrolls through more rows, and they would only make the window slow. */
const ROW_RENDER_CAP = 2000;

/**
 * The number of rows in a group. The browser only lays out a group when it comes near the view. Without groups, it
 * would always lay out all rows.
 */
const GROUP_SIZE = 32;
/** In a table with more cells than this, a group of rows is only rendered when it comes near the view. */
const MAX_EAGER_CELLS = 40_000;
/** With kerning, the browser takes minutes to wrap a longer word that repeats one letter. */
const LONG_CELL_CHARS = 5000;
/** The height of a row with a single line, in pixels. It is an estimate for rows that have not been laid out yet. */
const ROW_HEIGHT = 29;
const CELL = 'border-t-0 border-r border-b px-3 py-1 align-top';
const LONG_CELL = `${CELL} [font-kerning:none]`;
const ROW = 'table w-full table-fixed border-separate border-spacing-0';

/** Inside a document, the grid has a frame that replaces its outermost lines. */
const FRAMED = 'rounded-md border [&_tbody:last-of-type>tr:last-child>td]:border-b-0 [&_tr>:last-child]:border-r-0';

interface DataTableProps {
  model: TableModel;
  /** The grid grows with its rows up to this height in pixels. Without it, the grid fills its parent. */
  maxHeight?: number;
}

export function DataTable({ model, maxHeight }: DataTableProps) {
  const [container, setContainer] = useState<HTMLElement | null>(null);
  const containerWidth = useContainerWidth(container);
  const columns = useMemo(() => gridColumns(model, containerWidth), [model, containerWidth]);
  const areNumeric = useMemo(() => model.headers.map((_, column) => isNumericColumn(model.rows, column)), [model]);
  const table = useTable({
    features: gridFeatures,
    columns,
    data: model.rows,
    enableMultiSort: false,
    sortDescFirst: false,
    columnResizeMode: 'onChange',
  });
  const headers = table.getFlatHeaders();
  const widths = headers.map((header) => [`--column-${header.id}`, `${header.getSize()}px`]);

  return (
    <div
      ref={setContainer}
      onCopy={copySelection}
      data-testid="table-grid"
      data-file-scroll={maxHeight === undefined ? '' : undefined}
      className={cn('overflow-auto overscroll-x-contain', maxHeight === undefined ? 'h-full' : FRAMED)}
      style={{ maxHeight }}
    >
      <table
        className="block text-sm wrap-anywhere whitespace-pre-wrap"
        style={{ width: table.getTotalSize(), ...Object.fromEntries(widths) }}
      >
        <thead className="sticky top-0 z-1 block bg-background">
          <tr className={ROW}>
            {headers.map((header, column) => (
              <ColumnHeader key={header.id} header={header} isNumeric={areNumeric[column]!} />
            ))}
          </tr>
        </thead>
        <TableRows rows={table.getRowModel().rows} areNumeric={areNumeric} />
      </table>
    </div>
  );
}

interface RowGroupProps {
  rows: readonly { original: GridRow }[];
  styles: readonly CSSProperties[];
  /** Draws nothing until the group comes near the view. */
  late: boolean;
}

function RowGroup({ rows, styles, late }: RowGroupProps) {
  const body = useRef<HTMLTableSectionElement>(null);
  const [isNear, setIsNear] = useState(false);
  const isDrawn = isNear || !late;
  useEffect(() => {
    const element = body.current;
    if (isDrawn || !element) return;
    const draw = (event: Event) => !(event as ContentVisibilityAutoStateChangeEvent).skipped && setIsNear(true);
    element.addEventListener('contentvisibilityautostatechange', draw);
    return () => element.removeEventListener('contentvisibilityautostatechange', draw);
  }, [isDrawn]);
  const height = `${rows.length * ROW_HEIGHT}px`;
  return (
    <tbody
      ref={body}
      className="block [content-visibility:auto]"
      style={{ containIntrinsicHeight: `auto ${height}`, height: isDrawn ? undefined : height }}
    >
      {isDrawn &&
        rows.map(({ original: cells }, position) => (
          <tr key={position} className={ROW}>
            {styles.map((style, column) => (
              <td
                key={column}
                style={style}
                className={(cells[column]?.length ?? 0) > LONG_CELL_CHARS ? LONG_CELL : CELL}
              >
                {cells[column]}
              </td>
            ))}
          </tr>
        ))}
    </tbody>
  );
}

interface TableRowsProps {
  /** All rows, in the order in which they are shown. */
  rows: readonly { original: GridRow }[];
  /** Whether each column contains numbers, which are aligned to the right so that they can be compared. */
  areNumeric: readonly boolean[];
}

/** Memoised, so that dragging a column doesn't render the rows again. */
const TableRows = memo(function TableRows({ rows, areNumeric }: TableRowsProps) {
  const shown = rows.slice(0, ROW_RENDER_CAP);
  const isLarge = shown.length * areNumeric.length > MAX_EAGER_CELLS;
  const groups = Array.from({ length: Math.ceil(shown.length / GROUP_SIZE) }, (_, index) =>
    shown.slice(index * GROUP_SIZE, (index + 1) * GROUP_SIZE),
  );
  const styles = areNumeric.map((isNumeric, column): CSSProperties => ({
    width: `var(--column-${column})`,
    textAlign: isNumeric ? 'right' : undefined,
  }));
  return (
    <>
      {groups.map((group, index) => (
        <RowGroup key={index} rows={group} styles={styles} late={isLarge && index > 0} />
      ))}
      {rows.length > shown.length && (
        <tfoot className="block">
          <tr className="block">
            <td colSpan={areNumeric.length} className="block border-t-0 px-3 py-2 text-muted-foreground">
              {`Showing the first ${ROW_RENDER_CAP} of ${rows.length} rows.`}
            </td>
          </tr>
        </tfoot>
      )}
    </>
  );
});

// The grid that shows every table of text: it sorts by one column, and its columns can be made wider.
import { useTable } from '@tanstack/react-table';
import { memo, useMemo, useState } from 'react';
import { cn } from '@/ui/foundation/kit/cn';
import { ColumnHeader } from './ColumnHeader';
import { useContainerWidth } from './columnWidths';
import { gridColumns, gridFeatures, type GridRow } from './gridColumns';
import type { TableModel } from './tableModel';

/** More rows than anyone scrolls through would only make the window slow. */
const ROW_RENDER_CAP = 2000;

/** Amid a text the grid has a frame, which stands in for the outermost lines. */
const FRAMED = 'rounded-md border [&_tbody>tr:last-child>td]:border-b-0 [&_tr>:last-child]:border-r-0';

interface DataTableProps {
  model: TableModel;
  /** In pixels: the grid grows with its rows up to here. Without it, it fills its parent. */
  maxHeight?: number;
}

export function DataTable({ model, maxHeight }: DataTableProps) {
  const [container, setContainer] = useState<HTMLElement | null>(null);
  const containerWidth = useContainerWidth(container);
  const columns = useMemo(() => gridColumns(model, containerWidth), [model, containerWidth]);
  const table = useTable({
    features: gridFeatures,
    columns,
    data: model.rows,
    enableMultiSort: false,
    sortDescFirst: false,
    columnResizeMode: 'onChange',
  });
  const headers = table.getFlatHeaders();

  return (
    <div
      ref={setContainer}
      data-testid="table-grid"
      className={cn('overflow-auto overscroll-x-contain', maxHeight === undefined ? 'h-full' : FRAMED)}
      style={{ maxHeight }}
    >
      <table
        className="table-fixed border-separate border-spacing-0 text-sm wrap-anywhere whitespace-pre-wrap tabular-nums"
        style={{ width: table.getTotalSize() }}
      >
        <colgroup>
          {headers.map((header) => (
            <col key={header.id} style={{ width: header.getSize() }} />
          ))}
        </colgroup>
        <thead>
          <tr>
            {headers.map((header) => (
              <ColumnHeader key={header.id} header={header} />
            ))}
          </tr>
        </thead>
        <TableRows rows={table.getRowModel().rows} columnCount={headers.length} />
      </table>
    </div>
  );
}

interface TableRowsProps {
  /** All of them, in the order in which they show. */
  rows: readonly { original: GridRow }[];
  columnCount: number;
}

/** Stays as it is while a column is dragged. */
const TableRows = memo(function TableRows({ rows, columnCount }: TableRowsProps) {
  return (
    <>
      <tbody>
        {rows.slice(0, ROW_RENDER_CAP).map(({ original: cells }, position) => (
          <tr key={position}>
            {Array.from({ length: columnCount }, (_, column) => (
              <td key={column} className="border-t-0 border-r border-b px-3 py-1 align-top">
                {cells[column]}
              </td>
            ))}
          </tr>
        ))}
      </tbody>
      {rows.length > ROW_RENDER_CAP && (
        <tfoot>
          <tr>
            <td colSpan={columnCount} className="border-t-0 px-3 py-2 text-muted-foreground">
              {`Showing the first ${ROW_RENDER_CAP} of ${rows.length} rows.`}
            </td>
          </tr>
        </tfoot>
      )}
    </>
  );
});

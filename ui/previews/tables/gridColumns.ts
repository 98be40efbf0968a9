// Defines a grid's columns for the table library: how each one is sorted, and its initial width.
import {
  columnResizingFeature,
  columnSizingFeature,
  createSortedRowModel,
  rowSortingFeature,
  tableFeatures,
  type ColumnDef,
} from '@tanstack/react-table';
import { estimateWidths, MIN_COLUMN_WIDTH } from './columnWidths';
import { compareKeys, type SortKey, sortKeys } from './compareCells';
import type { TableModel } from './tableModel';

export const gridFeatures = tableFeatures({
  rowSortingFeature,
  columnSizingFeature,
  columnResizingFeature,
  sortedRowModel: createSortedRowModel(),
});

export type GridFeatures = typeof gridFeatures;
export type GridRow = TableModel['rows'][number];

/** Reads the cells of a column once, when it is first sorted, instead of in every comparison. */
function columnOrder(rows: TableModel['rows'], column: number) {
  let keys: SortKey[] | undefined;
  return (one: { index: number }, other: { index: number }): number => {
    keys ??= sortKeys(rows.map((cells) => cells[column] ?? ''));
    return compareKeys(keys[one.index]!, keys[other.index]!);
  };
}

export function gridColumns({ headers, rows }: TableModel, containerWidth: number): ColumnDef<GridFeatures, GridRow>[] {
  const widths = estimateWidths(headers.length, containerWidth);
  return headers.map((header, index) => ({
    id: String(index),
    accessorFn: (cells) => cells[index] ?? '',
    header,
    size: widths[index],
    minSize: MIN_COLUMN_WIDTH,
    sortFn: columnOrder(rows, index),
  }));
}

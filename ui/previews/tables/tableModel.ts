// A table whose cells contain text, whatever type of file it comes from.

export interface TableModel {
  /** One for each column. */
  headers: readonly string[];
  /** The text of each cell in a row, by column. A row may have fewer or more cells than there are headers. */
  rows: readonly (readonly string[])[];
}

/** Rendering a table with more columns would block the window. */
export const MAX_COLUMNS = 5000;

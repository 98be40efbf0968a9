// A table of texts, for all types of files.

export interface TableModel {
  /** One for each column. */
  headers: readonly string[];
  /** The texts of each row, by column. A row may have fewer or more cells than there are headers. */
  rows: readonly (readonly string[])[];
}

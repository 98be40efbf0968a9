// Tabular text, whatever file it comes from.

export interface TableModel {
  /** One for each column. */
  headers: readonly string[];
  /** The texts of each row, by column. A row may be shorter than the headers, or longer. */
  rows: readonly (readonly string[])[];
}

/** Decides whether a cell of one kind of column passes a filter on that column. Never fails. */
export interface ColumnFilterStrategy {
  /** True when the row stays. Without a filter, all cells pass. */
  // biome-ignore lint/suspicious/noExplicitAny: each kind of column has filters of its own.
  apply(value: unknown, filter?: any): boolean;
}

export const UI_FILTER_OPERATORS = [
  "eq",
  "neq",
  "gt",
  "gte",
  "lt",
  "lte",
  "in",
  "nin",
  "contains",
  "startsWith",
  "endsWith",
  "between",
  "isNull",
  "isNotNull",
] as const;

export type UiFilterOperator = (typeof UI_FILTER_OPERATORS)[number];

/** One condition; those of a request hold together. */
export interface UiFilter {
  readonly field: string;
  /** A `UiFilterOperator`; what doesn't know an operator refuses it. */
  readonly operator: string;
  /** A list for "in", "nin" and "between". */
  readonly value?: unknown;
}

export interface UiSort {
  readonly field: string;
  readonly direction: "asc" | "desc";
}

export interface UiPagination {
  readonly limit?: number;
  readonly offset?: number;
  /** A value of the cursor field. Where there is one, the offset doesn't count. */
  readonly cursor?: string;
  /** `_id` where none is named. */
  readonly cursorField?: string;
  readonly cursorDirection?: "after" | "before";
}

export interface UiQueryResult<Row> {
  readonly rows: Row[];
  /** All rows that match the filters, whatever the page. */
  readonly total: number;
  readonly hasMore: boolean;
  readonly nextCursor?: string;
}

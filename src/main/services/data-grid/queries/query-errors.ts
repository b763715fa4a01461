abstract class RefusedColumnError extends Error {
  readonly field: string;
  readonly allowedColumns: readonly string[];

  constructor(use: string, field: string, allowedColumns: readonly string[]) {
    super(`"${field}" is no column to ${use} by. These are: ${allowedColumns.join(", ")}`);
    this.field = field;
    this.allowedColumns = allowedColumns;
  }
}

export class InvalidFilterColumnError extends RefusedColumnError {
  override readonly name = "InvalidFilterColumnError";
  readonly code = "INVALID_FILTER_COLUMN";

  constructor(field: string, allowedColumns: readonly string[]) {
    super("filter", field, allowedColumns);
  }
}

export class InvalidSortColumnError extends RefusedColumnError {
  override readonly name = "InvalidSortColumnError";
  readonly code = "INVALID_SORT_COLUMN";

  constructor(field: string, allowedColumns: readonly string[]) {
    super("sort", field, allowedColumns);
  }
}

export class UnsupportedFilterOperatorError extends Error {
  override readonly name = "UnsupportedFilterOperatorError";
  readonly code = "UNSUPPORTED_FILTER_OPERATOR";
  readonly operator: string;

  constructor(operator: string) {
    super(`There is no filter operator "${operator}"`);
    this.operator = operator;
  }
}

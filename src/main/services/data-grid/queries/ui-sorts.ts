import { type RawBuilder, sql } from "kysely";
import type { UiSort } from "../../../../../shared/data-grid/ui-records.ts";
import type { TableDefinition } from "../../../database/tables/table-definition.ts";
import { InvalidSortColumnError } from "./query-errors.ts";

/** The terms of an ORDER BY. The sorts name columns of the table, which goes by its own name in the query. */
export function buildOrderByClause(
  table: TableDefinition,
  sorts: readonly UiSort[],
  allowedColumns: readonly string[],
): RawBuilder<unknown>[] {
  return sorts.map(({ field, direction }) => {
    if (!allowedColumns.includes(field) || !Object.hasOwn(table.columns, field)) {
      throw new InvalidSortColumnError(field, allowedColumns);
    }
    return inDirection(sql.ref(`${table.name}.${field}`), direction);
  });
}

export function inDirection(expression: RawBuilder<unknown>, direction: string): RawBuilder<unknown> {
  return direction === "desc" ? sql`${expression} DESC` : sql`${expression} ASC`;
}

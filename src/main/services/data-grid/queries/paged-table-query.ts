import { sql } from "kysely";
import type {
  UiFilter,
  UiPagination,
  UiQueryResult,
  UiSort,
} from "../../../../../shared/data-grid/ui-records.ts";
import type { QueryConnection } from "../../../database/connection/query-connection.ts";
import type { TableQueryConfig } from "./block-entity.ts";
import { countRows } from "./count-rows.ts";
import { allOf, buildWhereClause, type MaybeCondition, where } from "./ui-filters.ts";
import { buildOrderByClause } from "./ui-sorts.ts";

const DEFAULT_LIMIT = 50;
const DEFAULT_MAX_LIMIT = 1000;

/** One page of a table's rows. Filters, sorts and the cursor name columns. */
export function executePagedTableQuery<Row extends object>(
  db: QueryConnection,
  { table, allowedColumns, maxLimit = DEFAULT_MAX_LIMIT, defaultSort }: TableQueryConfig,
  filters: readonly UiFilter[],
  sorts: readonly UiSort[],
  pagination: UiPagination,
  extraCondition?: MaybeCondition,
): UiQueryResult<Row> {
  const { cursor, cursorField = "_id", cursorDirection } = pagination;
  const limit = Math.min(Math.max(pagination.limit || DEFAULT_LIMIT, 1), maxLimit);
  const offset = cursor === undefined ? Math.max(pagination.offset ?? 0, 0) : 0;

  const condition = allOf([buildWhereClause(table, filters, allowedColumns), extraCondition]);
  const comparison = cursorDirection === "before" ? sql`<` : sql`>`;
  const isBeyondCursor =
    cursor !== undefined && Object.hasOwn(table.columns, cursorField)
      ? sql<never>`${sql.ref(`${table.name}.${cursorField}`)} ${comparison} ${cursor}`
      : undefined;
  const inForce = sorts.length > 0 || !defaultSort ? sorts : [defaultSort];
  const order = buildOrderByClause(table, inForce, allowedColumns);

  const total = countRows(db, table.name, condition);
  const page = sql<Row>`
    SELECT * FROM ${sql.table(table.name)} ${where(allOf([condition, isBeyondCursor]))}
    ${order.length > 0 ? sql`ORDER BY ${sql.join(order)}` : sql``}
    LIMIT ${limit} OFFSET ${offset}`;
  const rows = db.all(page.compile(db.compose));
  const next = (rows.at(-1) as Record<string, unknown> | undefined)?.[cursorField];
  return {
    rows,
    total,
    hasMore: cursor === undefined ? offset + rows.length < total : rows.length === limit,
    ...(next !== null && next !== undefined && { nextCursor: String(next) }),
  };
}

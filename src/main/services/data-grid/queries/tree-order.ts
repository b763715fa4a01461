import { type RawBuilder, sql } from "kysely";
import type { UiSort } from "../../../../../shared/data-grid/ui-records.ts";
import { OTelLoggerFactory } from "../../../core/logging/otel-logger-factory.ts";
import { toBlockColumn } from "./block-entity.ts";

const SORT_COLUMNS = [
  ...["_id", "sequence", "content", "ctime", "mtime", "source_uid", "root_id", "container", "datastore"],
];
const NULLABLE_COLUMNS = ["root_id", "container"];

export interface TreeSortKey {
  /** Never null. */
  readonly value: RawBuilder<unknown>;
  readonly isDescending: boolean;
}

const logger = OTelLoggerFactory.getLogger("kestrune.services.datagrid-query");

/** Siblings come as the request sorts them, and in their own order where that leaves it open. */
export function buildTreeOrder(sorts: readonly UiSort[], ownOrder: readonly string[]): TreeSortKey[] {
  const requested = sorts.map(({ field, direction }) => ({ column: toBlockColumn(field), direction }));
  for (const { column: field } of requested) {
    if (!SORT_COLUMNS.includes(field)) logger.warn("Ignoring unsupported tree sort field", { field });
  }
  const directions = new Map<string, string>();
  for (const { column, direction } of requested) {
    if (SORT_COLUMNS.includes(column) && !directions.has(column)) directions.set(column, direction);
  }
  for (const column of ownOrder) if (!directions.has(column)) directions.set(column, "asc");
  return [...directions].map(([column, direction]) => ({
    value: NULLABLE_COLUMNS.includes(column) ? sql`ifnull(${sql.ref(column)}, -1)` : sql.ref(column),
    isDescending: direction === "desc",
  }));
}

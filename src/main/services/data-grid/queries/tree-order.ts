/*
 * Merges the requested sorts with the siblings' own order into one list without repeated fields.
 * Unsupported fields are logged and skipped, so a request made up of them falls back to the own
 * order.
 */
import type { UiSort } from "../../../../../shared/data-grid/ui-records.ts";
import { OTelLoggerFactory } from "../../../core/logging/otel-logger-factory.ts";
import { toBlockColumn } from "./block-entity.ts";
import { isUndatedTitle } from "./undated-titles.ts";

const SORT_COLUMNS = [
  "_id",
  "sequence",
  "content",
  "ctime",
  "mtime",
  "source_uid",
  "root_id",
  "container",
  "datastore",
];

const logger = OTelLoggerFactory.getLogger("kestrune.services.datagrid-query");

/** Siblings come as the request sorts them, and in their own order where that leaves it open. */
export function completeTreeSorts(sorts: readonly UiSort[], ownOrder: readonly string[]): UiSort[] {
  // Names are mapped to columns first, so that two names of one column are seen as the same field
  // below.
  const requested = sorts.map(({ field, direction }) => ({ field: toBlockColumn(field), direction }));
  const isSupported = ({ field }: UiSort) => SORT_COLUMNS.includes(field) || isUndatedTitle(field);
  for (const { field } of requested.filter((sort) => !isSupported(sort))) {
    logger.warn("Ignoring unsupported tree sort field", { field });
  }
  const own = ownOrder.map((field) => ({ field, direction: "asc" }) as const);
  const supported = [...requested.filter(isSupported), ...own];
  // The first mention wins: a request for mtime descending makes a later mtime ascending in the
  // own order drop out.
  return supported.filter(
    ({ field }, index) => supported.findIndex((sort) => sort.field === field) === index,
  );
}

/*
 * Lists the collections of one status together with their item and source counts. The status is
 * taken out of the filters and becomes a condition of its own, while the other stored fields are
 * renamed to columns for the table query. The counts are then fetched for the rows found, and
 * sorting by them happens in memory, on top of the order that SQL gave. That works because the
 * rows are read in one go, up to MAX_LIMIT, and not page by page.
 */
import { sql } from "kysely";
import type { UiCollection } from "../../../../../shared/data-grid/ui-collection.ts";
import type {
  UiFilter,
  UiPagination,
  UiQueryResult,
  UiSort,
} from "../../../../../shared/data-grid/ui-records.ts";
import { OTelLoggerFactory } from "../../../core/logging/otel-logger-factory.ts";
import type { QueryConnection } from "../../../database/connection/query-connection.ts";
import { vaultCollection } from "../../../database/vault/schema/collection-tables.ts";
import type { TableQueryConfig } from "./block-entity.ts";
import { type CollectionCounts, countCollectionItems } from "./collections-counts.ts";
import { executePagedTableQuery } from "./paged-table-query.ts";
import { columnOf, toColumnFilters, toColumnSorts } from "./table-fields.ts";

interface CollectionRow {
  readonly _id: number;
  readonly guid: string;
  readonly name: string;
  readonly intent: string | null;
  readonly status: string;
  readonly ctime: number;
  readonly mtime: number;
}

const MAX_LIMIT = 2000;
/**
 * These are known only after the table query, so they can be sorted by, but filters on them are
 * dropped.
 */
const COUNT_FIELDS = ["itemCount", "distinctSourceCount"] as const;

export const COLLECTION_ENTITY = {
  table: vaultCollection,
  allowedColumns: ["_id", "guid", "name", "intent", "status", "ctime", "mtime"],
  maxLimit: MAX_LIMIT,
  defaultSort: { field: "mtime", direction: "desc" },
} as const satisfies TableQueryConfig;

export const COLLECTION_UI_TO_STORAGE_FIELD_MAP: Readonly<Record<string, string>> = {
  _id: "_id",
  guid: "guid",
  name: "name",
  intent: "intent",
  status: "status",
  createdTime: "ctime",
  editedTime: "mtime",
};

const logger = OTelLoggerFactory.getLogger("kestrune.services.datagrid-query");

/** All collections of a status, the active ones unless the filters say otherwise. There are no pages. */
export function executeCollectionsUiQuery(
  db: QueryConnection,
  filters: readonly UiFilter[],
  sorts: readonly UiSort[],
  _pagination: UiPagination,
): UiQueryResult<UiCollection> {
  // The first status filter decides, whatever its operator. No filter or a value that is no string
  // means "active", and "all" lifts the condition.
  const requested = filters.find(({ field }) => field === "status")?.value;
  const status = typeof requested === "string" ? requested : "active";
  const { rows, total } = executePagedTableQuery<CollectionRow>(
    db,
    COLLECTION_ENTITY,
    toStoredFilters(filters),
    toStoredSorts(sorts),
    { limit: MAX_LIMIT, offset: 0 },
    status === "all" ? undefined : sql`vault_collection.status = ${status}`,
  );
  // With 2500 matches, 2000 rows come back and the total stays 2500. As hasMore is false
  // regardless, the log is the place where the cut is reported.
  if (total > rows.length) {
    logger.warn("Collections registry exceeded the maxLimit safety cap; result truncated", {
      total,
      returned: rows.length,
      maxLimit: MAX_LIMIT,
    });
  }
  const counts = countCollectionItems(
    db,
    rows.map(({ _id }) => _id),
  );
  const collections = rows.map((row) => toUiCollection(row, counts.get(row._id)));
  return { rows: sortByCounts(collections, sorts), total, hasMore: false };
}

function toStoredFilters(filters: readonly UiFilter[]): UiFilter[] {
  // The status is already a condition of its own. Left in here, "all" would be compared with the
  // column as if it were a status.
  const others = filters.filter(({ field }) => field !== "status" && isStored(field));
  return toColumnFilters(others, COLLECTION_UI_TO_STORAGE_FIELD_MAP);
}

function toStoredSorts(sorts: readonly UiSort[]): UiSort[] {
  for (const { field } of sorts) {
    // Counts aren't stored either, but sortByCounts deals with them, so they deserve no warning.
    if (!isStored(field) && !isCount(field)) {
      logger.warn("Cannot sort collections on unknown field", { field });
    }
  }
  return toColumnSorts(sorts, COLLECTION_UI_TO_STORAGE_FIELD_MAP);
}

function isStored(field: string): boolean {
  return columnOf(field, COLLECTION_UI_TO_STORAGE_FIELD_MAP) !== undefined;
}

function isCount(field: string): field is (typeof COUNT_FIELDS)[number] {
  return (COUNT_FIELDS as readonly string[]).includes(field);
}

/** Collections with equal counts keep their order. */
function sortByCounts(collections: readonly UiCollection[], sorts: readonly UiSort[]): UiCollection[] {
  // The sort is stable and works on a copy, so SQL's order survives wherever this returns 0.
  return collections.toSorted((one, other) => {
    for (const { field, direction } of sorts) {
      // Stored fields give 0, since SQL has already sorted by them. For counts 1 and 2 the
      // difference is -1, which "desc" turns into 1, so the larger one comes first.
      const difference = isCount(field) ? one[field] - other[field] : 0;
      if (difference !== 0) return direction === "desc" ? -difference : difference;
    }
    return 0;
  });
}

/**
 * The default serves collections without live items, for which the map of counts has no entry.
 */
function toUiCollection(
  { ctime, mtime, _id, guid, name, intent, status }: CollectionRow,
  { itemCount, distinctSourceCount }: CollectionCounts = { itemCount: 0, distinctSourceCount: 0 },
): UiCollection {
  return {
    _id,
    guid,
    name,
    intent,
    status,
    createdTime: new Date(ctime),
    editedTime: new Date(mtime),
    itemCount,
    distinctSourceCount,
  };
}

/*
 * Lists datastores page by page for the window, which uses other field names than the table.
 * Filters take two ways: those on the datasource's name become a condition on a subquery, since no
 * column holds that name, and the rest are mapped to columns. The page of rows is read first.
 * Datasource names, block counts and metadata are looked up afterwards and merged into each row,
 * so blocks are counted for the ids of the page alone.
 */
import { sql } from "kysely";
import type { UiDatastore } from "../../../../../shared/data-grid/ui-datastore.ts";
import type {
  UiFilter,
  UiPagination,
  UiQueryResult,
  UiSort,
} from "../../../../../shared/data-grid/ui-records.ts";
import type { QueryConnection } from "../../../database/connection/query-connection.ts";
import { IS_EMPTY_FAILURE } from "../../../database/storage/is-empty-failure.ts";
import { datastore } from "../../../database/vault/schema/content-tables.ts";
import { loadDatastoreMetadata } from "../../datastore/datastore-queries.ts";
import type { TableQueryConfig } from "./block-entity.ts";
import { countRows } from "./count-rows.ts";
import { executePagedTableQuery } from "./paged-table-query.ts";
import { toColumnFilters, toColumnSorts } from "./table-fields.ts";
import { allOf, buildExpressionCondition } from "./ui-filters.ts";

/**
 * A row as the table stores it. Both times are milliseconds since 1970, as the Date constructor
 * takes them.
 */
interface DatastoreRow {
  readonly _id: number;
  readonly guid: string;
  readonly name: string;
  readonly description: string;
  readonly status: string;
  readonly ctime: number;
  readonly mtime: number;
  readonly datasource: number;
  readonly source_domain: string | null;
  readonly source_uri: string | null;
}

export const DATASTORE_ENTITY = {
  table: datastore,
  allowedColumns: Object.keys(datastore.columns),
  maxLimit: 1000,
  defaultSort: { field: "mtime", direction: "desc" },
} as const satisfies TableQueryConfig;

/**
 * The datasource's name, the block count and the metadata have no entry, as no column of the table
 * holds them. A sort by blockCount is therefore passed over.
 */
export const DATASTORE_UI_TO_STORAGE_FIELD_MAP: Readonly<Record<string, string>> = {
  _id: "_id",
  guid: "guid",
  name: "name",
  description: "description",
  status: "status",
  createdTime: "ctime",
  editedTime: "mtime",
  datasourceId: "datasource",
  sourceDomain: "source_domain",
  sourceUri: "source_uri",
};

/**
 * Refers to the row of the outer query, so it works only where that query reads from datastore
 * under this name. Where the datasource has no row it yields NULL, so filters compare with NULL
 * and not with the "Unknown" that is shown.
 */
const DATASOURCE_NAME = sql`(SELECT name FROM datasource WHERE datasource._id = datastore.datasource)`;

export function executeDatastoresUiQuery(
  db: QueryConnection,
  filters: readonly UiFilter[],
  sorts: readonly UiSort[],
  pagination: UiPagination,
): UiQueryResult<UiDatastore> {
  // Part of the query rather than a pass over the fetched rows, so that the total leaves out the
  // same datastores as the rows do.
  const isListed = allOf([
    sql`NOT ${sql.raw(IS_EMPTY_FAILURE)}`,
    ...filters.filter(isOnDatasourceName).map((filter) => buildExpressionCondition(DATASOURCE_NAME, filter)),
  ]);
  const page = executePagedTableQuery<DatastoreRow>(
    db,
    DATASTORE_ENTITY,
    toColumnFilters(
      filters.filter((filter) => !isOnDatasourceName(filter)),
      DATASTORE_UI_TO_STORAGE_FIELD_MAP,
    ),
    toColumnSorts(sorts, DATASTORE_UI_TO_STORAGE_FIELD_MAP),
    pagination,
    isListed,
  );
  // Spares the lookups on an empty page, but keeps its total and cursor fields.
  if (page.rows.length === 0) return { ...page, rows: [] };
  const ids = page.rows.map(({ _id }) => _id);
  const datasourceNames = loadDatasourceNames(db);
  const blockCounts = countBlocks(db, ids);
  const metadata = loadDatastoreMetadata(db, ids);
  return {
    ...page,
    rows: page.rows.map((row) => toUiDatastore(row, datasourceNames, blockCounts, metadata)),
  };
}

/**
 * Reads nothing itself: whatever the maps lack is filled in here, with "Unknown" for the name,
 * null for the metadata and 0 for the count.
 */
export function toUiDatastore(
  row: DatastoreRow,
  datasourceNames: ReadonlyMap<number, string>,
  blockCounts: ReadonlyMap<number, number>,
  metadata: ReadonlyMap<number, Readonly<Record<string, unknown>>>,
): UiDatastore {
  return {
    _id: row._id,
    guid: row.guid,
    name: row.name,
    description: row.description,
    status: row.status,
    createdTime: new Date(row.ctime),
    editedTime: new Date(row.mtime),
    datasourceId: row.datasource,
    datasourceName: datasourceNames.get(row.datasource) ?? "Unknown",
    sourceDomain: row.source_domain,
    sourceUri: row.source_uri,
    metadata: metadata.get(row._id) ?? null,
    blockCount: blockCounts.get(row._id) ?? 0,
  };
}

function isOnDatasourceName({ field }: UiFilter): boolean {
  return field === "datasourceName";
}

/**
 * Loads the names of all datasources in one query, not just those of the page.
 */
function loadDatasourceNames(db: QueryConnection): Map<number, string> {
  const datasources = db.all<{ _id: number; name: string }>("SELECT _id, name FROM datasource");
  return new Map(datasources.map(({ _id, name }) => [_id, name]));
}

function countBlocks(db: QueryConnection, datastoreIds: readonly number[]): Map<number, number> {
  // Counted one by one, since grouping takes twice as long.
  return new Map(datastoreIds.map((id) => [id, countRows(db, "block", sql`datastore = ${id}`)]));
}

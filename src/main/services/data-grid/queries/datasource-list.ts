/*
 * Lists the vault's datasources one page at a time. Filters and sorts arrive with the names that
 * the UI uses, are renamed to columns through the map and go to the paged table query, which
 * returns raw rows. These are then reshaped for the UI, with numeric times turned into dates.
 */
import type { UiDatasource } from "../../../../../shared/data-grid/ui-datasource.ts";
import type {
  UiFilter,
  UiPagination,
  UiQueryResult,
  UiSort,
} from "../../../../../shared/data-grid/ui-records.ts";
import type { QueryConnection } from "../../../database/connection/query-connection.ts";
import { datasource } from "../../../database/vault/schema/content-tables.ts";
import type { TableQueryConfig } from "./block-entity.ts";
import { executePagedTableQuery } from "./paged-table-query.ts";
import { toColumnFilters, toColumnSorts } from "./table-fields.ts";

interface DatasourceRow {
  readonly _id: number;
  readonly name: string;
  readonly ctime: number;
  readonly mtime: number;
}

/**
 * The allowed columns are taken from the schema, so a column added there is allowed here without a
 * further change.
 */
export const DATASOURCE_ENTITY = {
  table: datasource,
  allowedColumns: Object.keys(datasource.columns),
  maxLimit: 1000,
  defaultSort: { field: "name", direction: "asc" },
} as const satisfies TableQueryConfig;

export const DATASOURCE_UI_TO_STORAGE_FIELD_MAP: Readonly<Record<string, string>> = {
  _id: "_id",
  name: "name",
  createdTime: "ctime",
  editedTime: "mtime",
};

export function executeDatasourcesUiQuery(
  db: QueryConnection,
  filters: readonly UiFilter[],
  sorts: readonly UiSort[],
  pagination: UiPagination,
): UiQueryResult<UiDatasource> {
  const page = executePagedTableQuery<DatasourceRow>(
    db,
    DATASOURCE_ENTITY,
    toColumnFilters(filters, DATASOURCE_UI_TO_STORAGE_FIELD_MAP),
    toColumnSorts(sorts, DATASOURCE_UI_TO_STORAGE_FIELD_MAP),
    pagination,
  );
  const rows = page.rows.map(({ _id, name, ctime, mtime }) => ({
    _id,
    name,
    createdTime: new Date(ctime),
    editedTime: new Date(mtime),
  }));
  // The rows have to come after the spread, or the page's raw ones would replace them.
  return { ...page, rows };
}

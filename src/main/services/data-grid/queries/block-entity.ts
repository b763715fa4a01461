import type { UiSort } from "../../../../../shared/data-grid/ui-records.ts";
import type { TableDefinition } from "../../../database/tables/table-definition.ts";
import { block } from "../../../database/vault/schema/content-tables.ts";

/** How the window may query a table. */
export interface TableQueryConfig {
  readonly table: TableDefinition;
  /** What filters and sorts may name. */
  readonly allowedColumns: readonly string[];
  /** The largest page. */
  readonly maxLimit?: number;
  /** For requests without sorts. */
  readonly defaultSort?: UiSort;
}

export const BLOCK_ENTITY = {
  table: block,
  allowedColumns: Object.keys(block.columns),
  maxLimit: 1000,
  defaultSort: { field: "mtime", direction: "desc" },
} as const satisfies TableQueryConfig;

export const UI_TO_STORAGE_FIELD_MAP: Readonly<Record<string, string>> = {
  _id: "_id",
  sourceUid: "source_uid",
  content: "content",
  sequence: "sequence",
  createdTime: "ctime",
  editedTime: "mtime",
  datastoreId: "datastore",
  rootId: "root_id",
  container: "container",
  idPath: "id_path",
  isBoundary: "is_boundary",
  isEntry: "is_entry",
  metadata: "metadata",
  structureType: "structure_type",
};

export const STORAGE_TO_UI_FIELD_MAP: Readonly<Record<string, string>> = Object.fromEntries(
  Object.entries(UI_TO_STORAGE_FIELD_MAP).map(([field, column]) => [column, field]),
);

/** A name that the map doesn't know may be a column's own. */
export function toBlockColumn(field: string): string {
  return Object.hasOwn(UI_TO_STORAGE_FIELD_MAP, field) ? UI_TO_STORAGE_FIELD_MAP[field]! : field;
}

/** Its values are milliseconds since the epoch. */
export function isTimeColumn(column: string): boolean {
  return column === "ctime" || column === "mtime";
}

import { sql } from "kysely";
import type { UiFilter } from "../../../../../shared/data-grid/ui-records.ts";
import { FILESYSTEM } from "../../../../../shared/datasources/sources/filesystem.ts";
import type { QueryConnection } from "../../../database/connection/query-connection.ts";
import { toBlockColumn, UI_TO_STORAGE_FIELD_MAP } from "../../data-grid/queries/block-entity.ts";
import { buildBlockCondition } from "../../data-grid/queries/block-filters.ts";
import { toColumnFilter } from "../../data-grid/queries/table-fields.ts";
import {
  buildOwnTimeCondition,
  buildTimeCondition,
  isTimeBound,
  isUntimed,
  OWN_TIME,
  type TimeBound,
} from "../../data-grid/queries/time-condition.ts";
import {
  allOf,
  anyOf,
  isAmong,
  type MaybeCondition,
  type SqlCondition,
} from "../../data-grid/queries/ui-filters.ts";

/** Whether a block is a row of a table that is a file. It has the time of that file, and nobody knows its own. */
export const IS_TABLE_ROW: SqlCondition = sql`instr(block.metadata, '"blockType":"csv-row"') > 0`;

/** Whether the filters leave out entries only because nobody knows their date. */
export function leavesOutUndated(
  db: QueryConnection,
  filters: readonly UiFilter[],
  isVisible: MaybeCondition,
): boolean {
  const columnFilters = filters.map((filter) => toColumnFilter(filter, UI_TO_STORAGE_FIELD_MAP));
  const isUndated = buildUndatedCondition(columnFilters.filter(isTimeBound));
  if (!isUndated) return false;
  const others = columnFilters.filter((filter) => !isTimeBound(filter));
  const condition = allOf([isUndated, buildBlockCondition(db, others), isVisible]);
  const query = sql`SELECT 1 FROM block WHERE ${condition} LIMIT 1`;
  return db.get(query.compile(db.compose)) !== undefined;
}

/** Whether a block passes these bounds but for a time that it should have, and its entry neither has. */
export function buildUndatedCondition(bounds: readonly TimeBound[]): MaybeCondition {
  const byField = Map.groupBy(bounds, ({ field }) => toBlockColumn(field));
  if (byField.size === 0) return undefined;
  const passes = [...byField].map(([field, own]) =>
    anyOf([isUntimed(field), allOf(own.map(buildTimeCondition))]),
  );
  return allOf([anyOf([...byField.keys()].map(isOfUndatedEntry)), ...(byField.size > 1 ? passes : [])]);
}

/** Whether a block is a row of a table that these bounds leave out. None for bounds of the last change, which files tell. */
export function buildRowCondition(db: QueryConnection, bounds: readonly TimeBound[]): MaybeCondition {
  const isInTime = buildOwnTimeCondition(bounds.filter(({ field }) => field === OWN_TIME));
  const ofFiles = db.all<{ _id: number }>(
    `SELECT datastore._id FROM datastore JOIN datasource ON datasource._id = datastore.datasource
     WHERE datasource.name = ?`,
    FILESYSTEM.id,
  );
  if (!isInTime || ofFiles.length === 0) return undefined;
  const ids = ofFiles.map(({ _id }) => _id);
  return allOf([isAmong("block.datastore", ids), IS_TABLE_ROW, sql`NOT ${isInTime}`]);
}

/** Whether a block has no such time, and its entry neither. */
export function isOfUndatedEntry(field: string): SqlCondition {
  const time = sql.ref(`entry.${field === OWN_TIME ? "ctime" : field}`);
  return sql`(${isUntimed(field)} AND EXISTS (
    SELECT 1 FROM block_entry JOIN block AS entry ON entry._id = block_entry.entry
    WHERE block_entry.block = block._id AND ${time} = 0))`;
}

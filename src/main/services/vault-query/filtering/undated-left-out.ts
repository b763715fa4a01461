import { type RawBuilder, sql } from "kysely";
import type { UiFilter } from "../../../../../shared/data-grid/ui-records.ts";
import type { QueryConnection } from "../../../database/connection/query-connection.ts";
import { toBlockColumn, UI_TO_STORAGE_FIELD_MAP } from "../../data-grid/queries/block-entity.ts";
import { buildBlockCondition } from "../../data-grid/queries/block-filters.ts";
import { readSummary } from "../../data-grid/queries/read-summary.ts";
import { toColumnFilter } from "../../data-grid/queries/table-fields.ts";
import {
  buildOwnTimeCondition,
  buildTimeCondition,
  isTimeBound,
  isUntimed,
  OWN_TIME,
  type TimeBound,
} from "../../data-grid/queries/time-condition.ts";
import { allOf, anyOf, type MaybeCondition, type SqlCondition } from "../../data-grid/queries/ui-filters.ts";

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
function buildUndatedCondition(bounds: readonly TimeBound[]): MaybeCondition {
  const byField = Map.groupBy(bounds, ({ field }) => toBlockColumn(field));
  if (byField.size === 0) return undefined;
  const passes = [...byField].map(([field, own]) =>
    anyOf([isUntimed(field), allOf(own.map(buildTimeCondition))]),
  );
  return allOf([anyOf([...byField.keys()].map(isOfUndatedEntry)), ...(byField.size > 1 ? passes : [])]);
}

/** What a search within a time leaves out only because nobody knows its date. */
export interface LeftOut {
  /** The entries that may have it. */
  readonly entries: readonly number[];
  readonly isLeftOut: SqlCondition;
}

/** Rows of tables are among it, as far as these bounds leave them out. Files tell their last change. */
export function findLeftOut(db: QueryConnection, bounds: readonly TimeBound[]): LeftOut | undefined {
  const isUndated = buildUndatedCondition(bounds);
  if (!isUndated) return undefined;
  const columns = new Set(bounds.map(({ field }) => columnOf(field)));
  const undated = [...columns].flatMap((column) => findEntries(db, sql`block`, sql`${sql.ref(column)} = 0`));
  const isInTime = buildOwnTimeCondition(bounds.filter(({ field }) => field === OWN_TIME));
  const tables = isInTime ? findEntries(db, FOUND_BLOCKS, sql`fts_block MATCH '".csv"'`) : [];
  if (undated.length === 0 && tables.length === 0) return undefined;
  // Common words are in very many other blocks, and to read what these tell of themselves takes long.
  const isRow = sql<never>`iif((SELECT entry FROM block_entry WHERE block_entry.block = block._id)
    IN (SELECT value FROM json_each(${JSON.stringify(tables)})), ${IS_TABLE_ROW} AND NOT ${isInTime}, false)`;
  return {
    entries: [...new Set([...undated, ...tables])],
    isLeftOut: tables.length > 0 ? sql`(${isUndated} OR ${isRow})` : isUndated,
  };
}

/** The text index knows the names of files. */
const FOUND_BLOCKS = sql`fts_block CROSS JOIN block ON block._id = fts_block.rowid`;

function findEntries(
  db: QueryConnection,
  source: RawBuilder<unknown>,
  condition: SqlCondition,
): readonly number[] {
  const query = sql<{ _id: number }>`
    SELECT block._id FROM ${source} WHERE ${condition} AND block.is_entry = 1`;
  return readSummary(db, query.compile(db.compose)).map(({ _id }) => _id);
}

/** Whether a block has no such time, and its entry neither. */
export function isOfUndatedEntry(field: string): SqlCondition {
  const time = sql.ref(`entry.${columnOf(field)}`);
  return sql`(${isUntimed(field)} AND EXISTS (
    SELECT 1 FROM block_entry JOIN block AS entry ON entry._id = block_entry.entry
    WHERE block_entry.block = block._id AND ${time} = 0))`;
}

/** In which an entry has this time, if it is no appointment. */
const columnOf = (field: string): string => (field === OWN_TIME ? "ctime" : field);

import { type RawBuilder, sql } from "kysely";
import type { UiFilter, UiSort } from "../../../../../shared/data-grid/ui-records.ts";
import { OTelLoggerFactory } from "../../../core/logging/otel-logger-factory.ts";
import type { QueryConnection } from "../../../database/connection/query-connection.ts";
import { buildDateCondition, dateValueOf, isDateField } from "./block-dates.ts";
import { BLOCK_ENTITY, isTimeColumn, toBlockColumn } from "./block-entity.ts";
import { type BlockScope, buildBlockScope } from "./block-filters.ts";
import { completeSorts } from "./block-sorts.ts";
import { blocksBy } from "./blocks-by.ts";
import { countRows } from "./count-rows.ts";
import { findRememberedPlace } from "./read-sorted-ids.ts";
import { isUntimed, timeOrNull } from "./time-condition.ts";
import { allOf, anyOf, buildExpressionCondition, type MaybeCondition } from "./ui-filters.ts";
import { isUndatedTitle, undatedTitleOf } from "./undated-titles.ts";

export interface BlockPosition {
  /** From 0; -1 for a block that isn't in the list. */
  readonly offset: number;
  readonly found: boolean;
}

interface ListedBlocks extends Pick<BlockScope, "condition" | "search"> {
  /** Where to find them, for a FROM clause. */
  readonly source: RawBuilder<unknown>;
}

interface SortKey {
  readonly value: RawBuilder<unknown>;
  readonly isDescending: boolean;
  /** Where blocks without a value stand, if there can be any. */
  readonly nulls?: "first" | "last" | undefined;
  /** Compares the value as a filter does. */
  is(operator: string, value?: unknown): MaybeCondition;
}

const NOT_FOUND: BlockPosition = { offset: -1, found: false };

const logger = OTelLoggerFactory.getLogger("kestrune.services.datagrid-query");

/** The block's place in the list that `executeBlocksUiQuery` gives for the same filters and sorts. */
export function findBlocksUiPosition(
  db: QueryConnection,
  blockId: string,
  filters: readonly UiFilter[],
  sorts: readonly UiSort[],
): BlockPosition {
  const id = Number.parseInt(blockId, 10);
  if (Number.isNaN(id)) return NOT_FOUND;
  const { condition, search, index } = buildBlockScope(db, filters);
  return findPositionAmong(db, { condition, search, source: blocksBy(index) }, id, completeSorts(sorts));
}

/** Counts the blocks that stand before this one by some key and equal it in the keys before. */
export function findPositionAmong(
  db: QueryConnection,
  { condition, search, source }: ListedBlocks,
  id: number,
  requested: readonly UiSort[],
): BlockPosition {
  const sorts = requested.filter(isSortable);
  const keys = sorts.map(toKey);
  const target = readValues(db, condition, id, keys);
  if (!target) return NOT_FOUND;
  const known = findRememberedPlace(db, { source, condition: search, sorts }, id);
  if (known !== undefined) return { offset: known, found: true };
  const before = keys.flatMap((key, index) => {
    const equalSoFar = keys.slice(0, index).map((earlier, place) => isEqual(earlier, target[place]));
    return conditionsBefore(key, target[index]).map((isBefore) => allOf([...equalSoFar, isBefore]));
  });
  // An index finds what each of them is about, but where there is none, all blocks are read for each.
  const counted = sorts[0] && isWithoutIndex(sorts[0]) ? [anyOf(before)] : before;
  const offset = counted.reduce((sum, isBefore) => sum + countRows(db, source, allOf([search, isBefore])), 0);
  return { offset, found: true };
}

function isSortable({ field }: UiSort): boolean {
  if (
    isUndatedTitle(field) ||
    isDateField(field) ||
    Object.hasOwn(BLOCK_ENTITY.table.columns, toBlockColumn(field))
  )
    return true;
  logger.warn("Skipping unrecognized sort field in findBlockPosition", { field });
  return false;
}

function isWithoutIndex({ field }: UiSort): boolean {
  const column = toBlockColumn(field);
  return column !== "source_uid" && BLOCK_ENTITY.table.columns[column]?.type === "TEXT";
}

function isEqual({ is }: SortKey, value: unknown): MaybeCondition {
  return value === null ? is("isNull") : is("eq", value);
}

function conditionsBefore({ isDescending, nulls, is }: SortKey, value: unknown): MaybeCondition[] {
  if (value === null) return nulls === "last" ? [is("isNotNull")] : [];
  return [is(isDescending ? "gt" : "lt", value), ...(nulls === "first" ? [is("isNull")] : [])];
}

function readValues(
  db: QueryConnection,
  condition: MaybeCondition,
  id: number,
  keys: readonly SortKey[],
): unknown[] | undefined {
  const values = keys.map(({ value }, index) => sql`${value} AS ${sql.ref(`value${index}`)}`);
  const query = sql<Record<string, unknown>>`
    SELECT ${sql.join(values)} FROM block WHERE ${allOf([sql`block._id = ${id}`, condition])}`;
  const row = db.get(query.compile(db.compose));
  return row && Object.values(row);
}

function toKey(sort: UiSort): SortKey {
  if (isDateField(sort.field)) return toDateKey(sort);
  if (isUndatedTitle(sort.field)) return toValueKey(sort, undatedTitleOf(sort.field), true);
  const name = toBlockColumn(sort.field);
  if (isTimeColumn(name)) return toTimeKey(sort, name);
  const column = BLOCK_ENTITY.table.columns[name]!;
  // The plus keeps SQLite from counting along the table itself, the slowest way.
  const value = name === "_id" ? sql`+block._id` : sql.ref(`block.${name}`);
  return toValueKey(sort, value, !column.notNull && !column.primaryKey);
}

function toValueKey({ field, direction }: UiSort, value: RawBuilder<unknown>, canBeNull: boolean): SortKey {
  const isDescending = direction === "desc";
  // SQLite takes null for the smallest value.
  const nulls = canBeNull ? (isDescending ? "last" : "first") : undefined;
  const is = (operator: string, other?: unknown) =>
    buildExpressionCondition(value, { field, operator, value: other });
  return { value, isDescending, nulls, is };
}

function toTimeKey({ field, direction }: UiSort, column: string): SortKey {
  const time = sql.ref(`block.${column}`);
  const isTimed = sql<never>`${time} <> 0`;
  return {
    value: sql.raw(timeOrNull(column)),
    isDescending: direction === "desc",
    nulls: "last",
    is: (operator, value) => {
      if (operator === "isNull") return isUntimed(column);
      const passes = buildExpressionCondition(time, { field, operator, value });
      // Most blocks are from after 1970: what is later than these has a time.
      return operator === "gt" && Number(value) > 0 ? passes : allOf([passes, isTimed]);
    },
  };
}

function toDateKey({ field, direction }: UiSort): SortKey {
  return {
    value: dateValueOf(field),
    isDescending: direction === "desc",
    nulls: "last",
    is: (operator, value) => buildDateCondition({ field, operator, value }),
  };
}

import { type RawBuilder, sql } from "kysely";
import type { UiFilter, UiSort } from "../../../../../shared/data-grid/ui-records.ts";
import { OTelLoggerFactory } from "../../../core/logging/otel-logger-factory.ts";
import type { QueryConnection } from "../../../database/connection/query-connection.ts";
import { buildDateCondition, dateValueOf, isDateField } from "./block-dates.ts";
import { BLOCK_ENTITY, toBlockColumn } from "./block-entity.ts";
import { type BlockScope, blocksBy, buildBlockScope } from "./block-filters.ts";
import { completeSorts } from "./block-sorts.ts";
import { countRows } from "./count-rows.ts";
import { allOf, buildExpressionCondition, type MaybeCondition } from "./ui-filters.ts";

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

/** Counts for each key the blocks that stand before this one by the key and equal it in the keys before. */
export function findPositionAmong(
  db: QueryConnection,
  { condition, search, source }: ListedBlocks,
  id: number,
  sorts: readonly UiSort[],
): BlockPosition {
  const keys = sorts.flatMap((sort) => (isDateField(sort.field) ? toDateKey(sort) : toColumnKeys(sort)));
  const target = readValues(db, condition, id, keys);
  if (!target) return NOT_FOUND;
  const equalSoFar = [search];
  let offset = 0;
  for (const [index, key] of keys.entries()) {
    const value = target[index];
    for (const isBefore of conditionsBefore(key, value)) {
      offset += countRows(db, source, allOf([...equalSoFar, isBefore]));
    }
    equalSoFar.push(value === null ? key.is("isNull") : key.is("eq", value));
  }
  return { offset, found: true };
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

function toColumnKeys({ field, direction }: UiSort): SortKey[] {
  const name = toBlockColumn(field);
  const { columns } = BLOCK_ENTITY.table;
  const column = Object.hasOwn(columns, name) ? columns[name] : undefined;
  if (!column) {
    logger.warn("Skipping unrecognized sort field in findBlockPosition", { field });
    return [];
  }
  // The plus keeps SQLite from counting along the table itself, the slowest way.
  const value = name === "_id" ? sql`+block._id` : sql.ref(`block.${name}`);
  const isDescending = direction === "desc";
  const canBeNull = !column.notNull && !column.primaryKey;
  // SQLite takes null for the smallest value.
  const nulls = canBeNull ? (isDescending ? "last" : "first") : undefined;
  const is = (operator: string, other?: unknown) =>
    buildExpressionCondition(value, { field, operator, value: other });
  return [{ value, isDescending, nulls, is }];
}

function toDateKey({ field, direction }: UiSort): SortKey {
  return {
    value: dateValueOf(field),
    isDescending: direction === "desc",
    nulls: "last",
    is: (operator, value) => buildDateCondition({ field, operator, value }),
  };
}

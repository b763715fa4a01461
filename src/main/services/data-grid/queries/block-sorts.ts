import { type RawBuilder, sql } from "kysely";
import type { UiSort } from "../../../../../shared/data-grid/ui-records.ts";
import { dateValueOf, isDateField } from "./block-dates.ts";
import { BLOCK_ENTITY, STORAGE_TO_UI_FIELD_MAP, toBlockColumn } from "./block-entity.ts";
import { buildOrderByClause, inDirection } from "./ui-sorts.ts";
import { isUndatedTitle, undatedTitleOf } from "./undated-titles.ts";

const { table, allowedColumns, defaultSort } = BLOCK_ENTITY;

const OPPOSITE = { asc: "desc", desc: "asc" } as const;

/** The request's own or the default, and the block's id where the others leave the order open. */
export function completeSorts(sorts: readonly UiSort[]): readonly UiSort[] {
  const byDefault = { ...defaultSort, field: STORAGE_TO_UI_FIELD_MAP[defaultSort.field]! };
  const stated = sorts.length > 0 ? sorts : [byDefault];
  return stated.some(({ field }) => field === "_id")
    ? stated
    : [...stated, { field: "_id", direction: "asc" }];
}

/**
 * The terms of an ORDER BY. Blocks without a date come after those that have it, whatever the direction. Backwards, the
 * last block is the first.
 */
export function buildBlockOrder(sorts: readonly UiSort[], isBackwards = false): RawBuilder<unknown>[] {
  return sorts.flatMap(({ field, direction: stated }) => {
    const direction = isBackwards ? OPPOSITE[stated] : stated;
    if (isUndatedTitle(field)) return inDirection(undatedTitleOf(field), direction);
    if (!isDateField(field)) {
      return buildOrderByClause(table, [{ field: toBlockColumn(field), direction }], allowedColumns);
    }
    const date = dateValueOf(field);
    return [inDirection(sql`${date} IS NULL`, isBackwards ? "desc" : "asc"), inDirection(date, direction)];
  });
}

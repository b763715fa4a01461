import { type RawBuilder, sql } from "kysely";
import type { UiSort } from "../../../../../shared/data-grid/ui-records.ts";
import { dateValueOf, isDateField } from "./block-dates.ts";
import { BLOCK_ENTITY, isTimeColumn, STORAGE_TO_UI_FIELD_MAP, toBlockColumn } from "./block-entity.ts";
import { isUntimed, OWN_TIME, OWN_TIME_HERE } from "./time-condition.ts";
import { buildOrderByClause, inDirection } from "./ui-sorts.ts";
import { isUndatedTitle, undatedTitleOf } from "./undated-titles.ts";

export interface BlockSort extends UiSort {
  /** Whether the order of the times alone puts blocks without one last, since there are none, say. */
  readonly isByTimeAlone?: boolean;
}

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
 * The terms of an ORDER BY. Blocks without a date or a time come after those that have it, whatever the direction.
 * Backwards, the last block is the first.
 */
export function buildBlockOrder(sorts: readonly BlockSort[], isBackwards = false): RawBuilder<unknown>[] {
  const last = (isMissing: RawBuilder<unknown>) => inDirection(isMissing, isBackwards ? "desc" : "asc");
  return sorts.flatMap(({ field, direction: stated, isByTimeAlone }) => {
    const direction = isBackwards ? OPPOSITE[stated] : stated;
    if (isUndatedTitle(field)) return inDirection(undatedTitleOf(field), direction);
    if (isDateField(field)) {
      const date = dateValueOf(field);
      return [last(sql`${date} IS NULL`), inDirection(date, direction)];
    }
    if (field === OWN_TIME) {
      const nulls = isBackwards ? sql`NULLS FIRST` : sql`NULLS LAST`;
      return sql`${inDirection(OWN_TIME_HERE, direction)} ${nulls}`;
    }
    const column = toBlockColumn(field);
    const order = buildOrderByClause(table, [{ field: column, direction }], allowedColumns);
    return isTimeColumn(column) && !isByTimeAlone ? [last(isUntimed(column)), ...order] : order;
  });
}

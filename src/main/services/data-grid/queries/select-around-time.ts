import { type RawBuilder, sql } from "kysely";
import { isDateOf } from "./block-dates.ts";
import type { SqlCondition } from "./ui-filters.ts";

/**
 * For SQL: all blocks whose own time may pass, found by indexes, and some others. A block's own time is when it or its entry
 * was written, or when its appointment starts.
 */
export function selectAroundTime(
  passes: (time: RawBuilder<number>) => SqlCondition,
): RawBuilder<{ _id: number }> {
  // The start may have a millisecond more than the date that is stored.
  const startsThen = sql<never>`(${passes(sql`date_value`)} OR ${passes(sql`date_value + 1`)})`;
  return sql`
    SELECT _id FROM block INDEXED BY idx_block_ctime WHERE ${passes(sql.ref("block.ctime"))} AND ctime <> 0
    UNION
    SELECT part.block FROM block AS entry INDEXED BY idx_block_ctime
      CROSS JOIN block_entry AS part ON part.entry = entry._id
      WHERE ${passes(sql.ref("entry.ctime"))} AND entry.ctime <> 0 AND entry.is_entry
    UNION
    ${selectOfAppointments(startsThen)}`;
}

/** For SQL: the blocks of all appointments, or of those with such a date. */
export function selectOfAppointments(startsThen: SqlCondition = sql`true`): RawBuilder<{ _id: number }> {
  return sql`
    SELECT part.block AS _id FROM block_dates CROSS JOIN block_entry AS part ON part.entry = block_dates.block
    WHERE ${isDateOf("startDate")} AND ${startsThen}`;
}

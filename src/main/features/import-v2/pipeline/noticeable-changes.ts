/*
 * Sums up an event in entries rather than blocks, from the rows of `diff_result` joined to
 * `new_state` for what came or changed and to `previous_state` for what went. Modified blocks are
 * sifted by the SQL function `is_noticeable`, which has to be defined on the database before a
 * query uses it. Outside a first import, repairs are kept out of the counts and show only as
 * `isRepair`, when there is nothing else to tell.
 */
import type { RemovedEntries } from "../../../../../shared/imports/deletion-consent.ts";
import type { EntryChanges } from "../../../../../shared/imports/entry-changes.ts";
import { isEntryOf, isOtherEntryOf } from "../../../database/vault/count-entries.ts";
import { isNoticeable } from "../blocks/is-noticeable.ts";
import type { PipelineContext } from "../framework/pipeline-context.ts";
import type { TempDatabase } from "../framework/temp-database.ts";
import { IS_REPAIR } from "./repairs/repair-mark.ts";

type Counted = Pick<PipelineContext, "tempDb" | "input">;

/** What people hear of an event. */
export interface NoticeableChanges {
  /** Of the modified ones. */
  readonly blocks: number;
  /**
   * Those of `blocks` that have no container, so they are counted in both.
   */
  readonly roots: number;
  readonly entries: EntryChanges;
}

const IS_DIFFERENT = "is_noticeable(diff.changes, new.is_boundary, new.is_entry) IS NOT NULL";

/** Holds for a modified block of `diff` that is `new` now, once `defineNoticeable` was called. */
export const IS_NOTICEABLE = `(NOT ${IS_REPAIR} AND ${IS_DIFFERENT})`;

/**
 * Also the type of the row that `selectModified` yields, so its keys must match the column names
 * there.
 */
const NONE_MODIFIED = { blocks: 0, roots: 0, changed: 0 };

/** An entry has changed with each text in it that came or went, or in which a reader would notice something. */
const selectModified = (datasourceName: string) => `
  WITH RECURSIVE noticed AS MATERIALIZED (
    SELECT new.source_uid AS name, new.container
    FROM diff_result AS diff CROSS JOIN new_state AS new ON new.source_uid = diff.source_uid
    WHERE diff.diff_type = 'modified' AND ${IS_NOTICEABLE}
  ), touched AS (
    SELECT name FROM noticed
    UNION SELECT new.container FROM diff_result AS diff
      CROSS JOIN new_state AS new ON new.source_uid = diff.source_uid
      WHERE diff.diff_type = 'added' AND new.is_entry = 0 AND NOT ${IS_REPAIR}
    UNION SELECT old.container FROM diff_result AS diff
      CROSS JOIN previous_state AS old ON old.source_uid = diff.source_uid
      WHERE diff.diff_type = 'deleted' AND old.is_entry = 0 AND NOT ${IS_REPAIR}
  ), above (source_uid, container, is_entry) AS (
    SELECT new.source_uid, new.container, new.is_entry
    FROM touched CROSS JOIN new_state AS new ON new.source_uid = touched.name
    UNION SELECT new.source_uid, new.container, new.is_entry
    FROM above CROSS JOIN new_state AS new ON new.source_uid = above.container WHERE above.is_entry = 0
  )
  SELECT (SELECT COUNT(*) FROM noticed) AS blocks,
    (SELECT COUNT(*) FROM noticed WHERE container IS NULL) AS roots,
    (SELECT COUNT(*) FROM above WHERE ${isEntryOf(datasourceName)} AND NOT EXISTS (
      SELECT 1 FROM diff_result AS diff WHERE diff.source_uid = above.source_uid AND diff_type = 'added'
    )) AS changed`;

/**
 * SUM over no rows is NULL, hence the COALESCE. `rows` may be a table or a join, as it is pasted
 * in after FROM.
 */
const countEntriesIn = (rows: string, datasourceName: string) => `
  SELECT COUNT(*) AS count, COALESCE(SUM(${isOtherEntryOf(datasourceName)}), 0) AS others
  FROM ${rows} WHERE ${isEntryOf(datasourceName)}`;

/**
 * Renaming the uid to `name` leaves `source_uid` to mean the column of `table` alone. SQLite keeps
 * the order of a CROSS JOIN, so it goes through the differences and looks up each block, not the
 * other way round.
 */
const rowsOf = (diffType: string, table: string) =>
  `(SELECT source_uid AS name FROM diff_result AS diff WHERE diff_type = '${diffType}' AND NOT ${IS_REPAIR})
   CROSS JOIN ${table} ON source_uid = name`;

export function defineNoticeable(tempDb: TempDatabase): void {
  tempDb.defineFunction("is_noticeable", (changes = "", isBoundary, isEntry) => {
    // The flags arrive as text, where even "0" would be truthy, so they are compared with "1".
    const flags = { is_boundary: isBoundary === "1", is_entry: isEntry === "1" };
    return isNoticeable({ changes: JSON.parse(changes), ...flags }) ? "yes" : null;
  });
}

/**
 * Yields one row or none, which callers tell apart by `undefined`. It holds for an empty
 * `diff_result` too, but not for an update without changes, whose blocks are listed as unchanged.
 */
const HAS_ONLY_ADDED = `
  SELECT 1 WHERE NOT EXISTS (SELECT 1 FROM diff_result WHERE diff_type IN ('modified', 'deleted', 'unchanged'))`;

const HAS_ARRIVALS_OR_LOSSES = `
  SELECT 1 FROM diff_result AS diff WHERE diff_type IN ('added', 'deleted') AND NOT ${IS_REPAIR} LIMIT 1`;

/**
 * A deleted block has no row in `new_state`, so an inner join would lose it. A repair that
 * modified a block counts only if a reader would notice the difference.
 */
const HAS_REPAIRS = `
  SELECT 1 FROM diff_result AS diff LEFT JOIN new_state AS new ON new.source_uid = diff.source_uid
  WHERE diff_type IN ('added', 'modified', 'deleted') AND ${IS_REPAIR} AND (diff_type <> 'modified' OR ${IS_DIFFERENT}) LIMIT 1`;

/** Whatever tells how much an event did reads this count, or where it was noted. */
export function countNoticeableChanges({ tempDb, input }: Counted): NoticeableChanges {
  const { datasourceName } = input;
  const count = (rows: string) =>
    tempDb.get<{ count: number; others: number }>(countEntriesIn(rows, datasourceName))!;
  // A first import needs no comparison.
  const isFirst = tempDb.get(HAS_ONLY_ADDED) !== undefined;
  // In a first import all of `new_state` is new, so it is counted directly, without the join or
  // the filter for repairs.
  const { count: added, others } = count(isFirst ? "new_state" : rowsOf("added", "new_state"));
  const { count: removed } = isFirst ? { count: 0 } : count(rowsOf("deleted", "previous_state"));
  const { blocks, roots, changed } = isFirst ? NONE_MODIFIED : countModified(tempDb, datasourceName);
  const hasNone = added + changed + removed === 0;
  // Renaming a mailbox gives one noticeable block but no entry, so the event is noted as around
  // them. With even one entry added, changed or removed, the mark is left out.
  const isAround = hasNone && (blocks > 0 || tempDb.get(HAS_ARRIVALS_OR_LOSSES) !== undefined);
  // `HAS_REPAIRS` calls `is_noticeable`, which `countModified` has defined by now, as it runs
  // whenever this isn't a first import.
  const isRepair = !isFirst && hasNone && !isAround && tempDb.get(HAS_REPAIRS) !== undefined;
  const beside = { ...(isAround && { isAround }), ...(isRepair && { isRepair }) };
  return { blocks, roots, entries: { added, ...(others > 0 && { others }), changed, removed, ...beside } };
}

function countModified(tempDb: TempDatabase, datasourceName: string): typeof NONE_MODIFIED {
  // Must come before the query, which SQLite would reject for naming an unknown function.
  defineNoticeable(tempDb);
  return tempDb.get(selectModified(datasourceName))!;
}

/** What is left of this count where an update is refused for what it would remove. */
export function countRemovedEntries({ tempDb, input }: Counted): RemovedEntries {
  const count = (rows: string) =>
    tempDb.get<{ count: number }>(countEntriesIn(rows, input.datasourceName))!.count;
  // `total` takes in all entries from before, while `removed` leaves out those that a repair
  // deleted.
  return { removed: count(rowsOf("deleted", "previous_state")), total: count("previous_state") };
}

/*
 * Sets deleted texts off against added ones, entry by entry, in one SQL statement that runs the
 * same recursive query over both states.
 */
import type { PipelineContext } from "../framework/pipeline-context.ts";

/**
 * Climbs from each changed text through its containers until `holder` is an entry; a text with no
 * entry above it drops out.
 */
const countByEntry = (state: "previous_state" | "new_state", change: "deleted" | "added") => `
  WITH RECURSIVE text (id, holder) AS (
    SELECT own.id, own.container FROM diff_result CROSS JOIN ${state} AS own USING (source_uid)
    WHERE diff_type = '${change}' AND NOT own.is_entry
    UNION ALL
    SELECT text.id, above.container FROM text CROSS JOIN ${state} AS above ON above.source_uid = holder
    WHERE NOT above.is_entry
  )
  SELECT holder AS entry, count(*) AS count FROM text CROSS JOIN ${state} AS above ON above.source_uid = holder
  WHERE above.is_entry GROUP BY holder`;

/**
 * With 100 gone and 40 new under one entry, `min` gives 40. Entries found on one side only drop
 * out in the join, and `total` yields 0 where no rows are left.
 */
const COUNT_REPLACED = `
  SELECT total(min(gone.count, new.count)) AS count
  FROM (${countByEntry("previous_state", "deleted")}) AS gone JOIN (${countByEntry("new_state", "added")}) AS new USING (entry)`;

/** Of the texts that an update deletes, those for which their entry gets new ones. A reworded text is both. */
export const countReplacedTexts = ({ tempDb }: PipelineContext): number =>
  tempDb.get<{ count: number }>(COUNT_REPLACED)!.count;

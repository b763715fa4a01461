import type { TempDatabase } from "../../framework/temp-database.ts";
import { isUnpaired, NEW, OLD, type Side, selectPairs } from "./sides.ts";

const shortTexts = (side: Side) => `
  SELECT * FROM ${side.entries}
  WHERE is_entry AND type IN ('Document', 'File', 'Note') AND texts > 0 AND own_id IS NULL AND date IS NULL
    AND ${isUnpaired(side)}`;

const selectRepeated = ({ blocks }: Side) => `
  SELECT content FROM ${blocks} WHERE NOT is_entry AND content IN (SELECT content FROM likely)
  GROUP BY content HAVING count(*) > 1`;

// The longest part of a text tells whether there are others like it.
const pairShortTextsBy = (sameIn: readonly string[], condition = "TRUE") => `
  INSERT INTO pair
  WITH likely AS MATERIALIZED (
    SELECT old_id, new_id, own.content, max(length(own.content))
    FROM (${selectPairs(shortTexts, sameIn)})
    CROSS JOIN gone_entry AS old ON old.id = old_id CROSS JOIN new_entry AS new ON new.id = new_id
    CROSS JOIN gone_block AS text ON text.entry = old.uid CROSS JOIN previous_state AS own ON own.id = text.id
    WHERE ${condition}
    GROUP BY old_id
  )
  SELECT old_id, new_id FROM likely
  WHERE content NOT IN (${selectRepeated(OLD)} UNION ALL ${selectRepeated(NEW)})`;

const PAIR_MOVED = pairShortTextsBy(["type", "text", "file_name"]);
const PAIR_NAMESAKES = pairShortTextsBy(
  ["type", "text"],
  "old.uid IN (SELECT uid FROM namesake) OR new.uid IN (SELECT uid FROM namesake)",
);

/**
 * A short note without a date could be any. But one that is called the same in another folder was moved there, unless there
 * are several like it, as of a template.
 */
export function pairMovedShortTexts(tempDb: TempDatabase): void {
  tempDb.run(PAIR_MOVED);
}

/**
 * Where a name has passed to quite another text, what people attached stays with one of the two: with the text that it was
 * made for.
 */
export function pairShortTexts(tempDb: TempDatabase): void {
  tempDb.run(PAIR_NAMESAKES);
}

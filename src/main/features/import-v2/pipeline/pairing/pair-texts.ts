import type { TempDatabase } from "../../framework/temp-database.ts";
import { withTextsOf } from "./find-unmatched-blocks.ts";
import { pairRewordedTexts } from "./pair-reworded-texts.ts";
import { OLD, SIDES, type Side, selectPairs } from "./sides.ts";

// The parts of a document have no time of their own, unlike the messages of a chat.
const isDocument = (uid: string) => `
  NOT EXISTS (
    SELECT 1 FROM new_state AS entry CROSS JOIN new_state AS part ON part.container = entry.source_uid
    WHERE entry.source_uid = ${uid} AND part.ctime <> entry.ctime
  )`;
// A chat on a new phone may begin with a single message.
const isChat = (uid: string) => `
  (SELECT min(ctime) <> max(ctime) FROM previous_state WHERE container = ${uid} AND NOT is_entry)`;

const FIND_CHANGED_DOCUMENTS = `
  CREATE TEMP TABLE changed_document AS
  SELECT entry FROM (SELECT entry FROM gone_block UNION SELECT entry FROM new_block UNION SELECT entry FROM rewritten_entry)
  WHERE EXISTS (SELECT 1 FROM previous_state WHERE source_uid = entry)
    AND EXISTS (SELECT 1 FROM new_state WHERE source_uid = entry) AND ${isDocument("entry")}`;

// Many sources number the parts of a document: with a new one in their midst, all that follow take other names.
const findRewrittenParts = (side: Side, other: Side) => `
  INSERT OR IGNORE INTO ${side.unmatched} (id, entry, place)
  ${withTextsOf(side, "SELECT entry AS uid FROM changed_document")}
  SELECT part.id, part.entry, part.place FROM part
  CROSS JOIN ${side.blocks} AS own ON own.id = part.id CROSS JOIN ${other.blocks} AS namesake USING (source_uid)
  WHERE namesake.content <> own.content`;

const FIND_ENTRIES = `
  CREATE TEMP TABLE entry_pair AS
  SELECT old_uid, new_uid, ${isDocument("new_uid")} AND ${isChat("old_uid")} IS NOT TRUE AS is_document FROM (
    SELECT old.uid AS old_uid, new.uid AS new_uid FROM pair
    CROSS JOIN gone_entry AS old ON old.id = old_id CROSS JOIN new_entry AS new ON new.id = new_id
    UNION ALL
    SELECT entry, entry FROM (SELECT entry FROM gone_block INTERSECT SELECT entry FROM new_block)
    WHERE entry NOT IN (SELECT uid FROM gone_entry UNION SELECT uid FROM new_entry)
  )
  WHERE old_uid IN (SELECT entry FROM gone_block) AND new_uid IN (SELECT entry FROM new_block)`;

const pairTextsBy = (columns: string, ...names: readonly string[]) =>
  `INSERT INTO pair ${selectPairs(
    (side) => `
    SELECT text.id, new_uid AS entry, ${columns}, place, own.source_uid AS uid
    FROM entry_pair
    CROSS JOIN ${side.unmatched} AS text ON text.entry = ${side === OLD ? "old_uid" : "new_uid"}
    CROSS JOIN ${side.blocks} AS own ON own.id = text.id
    WHERE text.id NOT IN (SELECT ${side.paired} FROM pair)`,
    ["entry", ...names],
  )}`;

const PAIR_SAME = pairTextsBy(
  "digest(own.content) AS text, iif(is_document, 0, own.ctime) AS time",
  "text",
  "time",
);
// Many texts are named after their entry. In one that was not renamed, these have kept their names.
const PAIR_REWORDED = pairTextsBy(
  "iif(old_uid <> new_uid, name_within_entry(own.source_uid, text.entry), NULL) AS name",
  "name",
);

/** Within an entry, texts are the same that say the same, then those of the same name, and then those that were reworded. */
export function pairTexts(tempDb: TempDatabase): void {
  tempDb.run(FIND_CHANGED_DOCUMENTS);
  for (const [side, other] of SIDES) tempDb.run(findRewrittenParts(side, other));
  tempDb.run(FIND_ENTRIES);
  tempDb.run(PAIR_SAME);
  tempDb.run(PAIR_REWORDED);
  pairRewordedTexts(tempDb);
}

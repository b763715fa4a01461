/*
 * Finds entries whose name is in both states although their text may belong to another entry now,
 * and lets them compete for a counterpart beside the entries that are gone or new. The table
 * `namesake` holds the candidates, each as a name with its two ids. It is narrowed by size first,
 * then by comparing texts, and last by what was paired. Each narrowing goes through keepNamesakes,
 * which also takes the rows of dropped candidates out of the tables that the other pairing steps
 * read. The order matters, as texts are loaded just for the candidates that the measures have
 * left.
 */
import type { TempDatabase } from "../../framework/temp-database.ts";
import { withTextsOf } from "./find-unmatched-blocks.ts";
import { isAnotherText } from "./is-another-text.ts";
import { describeEntries, digestEntries, EMPTY_FILE, pairEntries, titleOf } from "./pair-entries.ts";
import { pairShortTexts } from "./pair-short-texts.ts";
import { isUnpaired, NEW, OLD, SIDES, type Side } from "./sides.ts";

/**
 * `uid` is a column of the query around this one, so it fits only where that has one.
 */
const holdsEntries = ({ blocks }: Side) =>
  `EXISTS (SELECT 1 FROM ${blocks} AS held WHERE held.container = uid AND held.is_entry)`;

// What holds others, such as a calendar, goes by its name.
const FIND_NAMESAKES = `
  INSERT INTO namesake
  SELECT uid, old.id, min(new.id)
  FROM (SELECT entry AS uid FROM gone_block WHERE entry IS NOT NULL UNION SELECT entry FROM rewritten_entry)
  CROSS JOIN previous_state AS old ON old.source_uid = uid CROSS JOIN new_state AS new ON new.source_uid = uid
  WHERE old.is_entry AND new.is_entry AND NOT ${holdsEntries(OLD)} AND NOT ${holdsEntries(NEW)}
  GROUP BY uid`;

/**
 * A lone candidate with no gone or new entry beside it has none to trade texts with. Two may have
 * swapped theirs, so they suffice by themselves.
 */
const MAY_HAVE_MOVED = `
  SELECT 1 FROM namesake
  WHERE (SELECT count(*) FROM namesake) > 1
    OR EXISTS (SELECT 1 FROM gone_entry WHERE is_entry UNION ALL SELECT 1 FROM new_entry WHERE is_entry)
  LIMIT 1`;

/**
 * The flag tells these rows from those of gone and new entries, which forgetOthers must leave.
 * They have no `entry`, by which describeEntries knows them as entries and not as texts.
 */
const addEntries = ({ unmatched, paired }: Side) =>
  `INSERT INTO ${unmatched} (id, has_namesake) SELECT ${paired}, TRUE FROM namesake`;

/**
 * Counts the texts that have stayed too, since the size of the whole entry is compared. Without
 * any text, the zeros of the table remain.
 */
const measureTexts = (side: Side) => `
  UPDATE ${side.entries} AS entry SET texts = found.texts, bytes = found.bytes
  FROM (
    ${withTextsOf(side, "SELECT uid FROM namesake")}
    SELECT part.entry, count(*) AS texts, sum(octet_length(own.content)) AS bytes
    FROM part CROSS JOIN ${side.blocks} AS own USING (id) GROUP BY part.entry
  ) AS found
  WHERE entry.uid = found.entry`;

// Another file that was chosen by itself is another document.
const MEASURES = ["texts, bytes", "own_id", "checksum"].map(
  (measure) => `type, coalesce(source_file, ''), ${measure}`,
);
/**
 * One equal measure is enough. A missing id or checksum is NULL, for which IN is not true, so two
 * entries that both lack one aren't alike by that.
 */
const isLikeAnyOf = (side: Side, other: Side) => `
  SELECT uid FROM ${side.entries} WHERE ${MEASURES.map(
    (measures) => `(${measures}) IN (SELECT ${measures} FROM ${other.entries} WHERE ${isUnpaired(other)})`,
  ).join(" OR ")}`;

/**
 * A part without any report has no row here and doesn't count as unread.
 */
const isUnread = (kind: "block" | "beginning", condition: string) =>
  `EXISTS (SELECT 1 FROM source_part WHERE kind = '${kind}' AND state <> 'read' AND ${condition})`;

// What is said of a part holds for all below it. Where something is missing, their texts may be in that.
const SELECT_UNREAD = `
  WITH RECURSIVE above (uid, holder) AS (
    SELECT uid, uid FROM namesake
    UNION
    SELECT above.uid, old.container FROM above CROSS JOIN previous_state AS old ON old.source_uid = holder
    WHERE old.container IS NOT NULL
  )
  SELECT uid FROM above
  WHERE ${isUnread("block", "name = holder")} OR ${isUnread("beginning", "substr(holder, 1, length(name)) = name")}`;

// Of most entries, their size alone tells that their text is nowhere else.
const KEEP_LIKELY = `
  DELETE FROM namesake
  WHERE uid NOT IN (${isLikeAnyOf(OLD, NEW)} UNION ALL ${isLikeAnyOf(NEW, OLD)}) OR uid NOT IN (
    SELECT old.uid FROM namesake
    CROSS JOIN gone_entry AS old ON old.id = old_id CROSS JOIN new_entry AS new ON new.id = new_id
    WHERE old.type = new.type AND old.source_file IS new.source_file
      AND coalesce(nullif(old.own_id, '') <> new.own_id, TRUE) AND coalesce(old.checksum <> new.checksum, TRUE)
      AND (old.texts > 0 OR old.checksum IS NOT '${EMPTY_FILE}')
  ) OR uid IN (${SELECT_UNREAD})`;

/**
 * Texts that have changed may be listed already. They keep their row, and with it their flag.
 */
const addTexts = (side: Side) => `
  INSERT OR IGNORE INTO ${side.unmatched} (id, entry, place, has_namesake)
  ${withTextsOf(side, "SELECT uid FROM namesake")}
  SELECT id, entry, place, TRUE FROM part WHERE id IS NOT NULL`;

const textsOf = ({ blocks, unmatched }: Side) => `(
  SELECT json_group_array(own.content) FROM ${unmatched} AS text CROSS JOIN ${blocks} AS own USING (id)
  WHERE text.entry = namesake.uid)`;
const titleIn = ({ blocks, paired }: Side) =>
  `(SELECT json_array(${titleOf("own")}) FROM ${blocks} AS own WHERE own.id = ${paired})`;

/**
 * Where there are texts, they decide. Without them a checksum suffices, as KEEP_LIKELY has dropped
 * those with the same one on both sides; else the titles are compared.
 */
const KEEP_OTHER_TEXTS = `
  DELETE FROM namesake WHERE NOT (
    SELECT CASE
      WHEN texts > 0 THEN is_another_text(${textsOf(OLD)}, ${textsOf(NEW)})
      ELSE checksum IS NOT NULL OR is_another_text(${titleIn(OLD)}, ${titleIn(NEW)})
    END
    FROM gone_entry WHERE id = old_id
  )`;

const HAS_NAMESAKES = "SELECT 1 FROM namesake LIMIT 1";

/**
 * One paired side is enough: if `a` became `b` and a new entry took the name `a`, only the old id
 * of `a` is in a pair.
 */
const KEEP_PAIRED = `
  DELETE FROM namesake
  WHERE old_id NOT IN (SELECT old_id FROM pair) AND new_id NOT IN (SELECT new_id FROM pair)`;

// What is not known to be gone keeps its name.
const LEAVE_NAMES = `
  DELETE FROM pair WHERE new_id IN (SELECT new_id FROM namesake WHERE old_id NOT IN (SELECT old_id FROM pair))`;

/**
 * The entries go first, because they are picked by the flag in the rows that the second step
 * deletes.
 */
const forgetOthers = ({ unmatched, entries, paired }: Side) => [
  `DELETE FROM ${entries} WHERE id NOT IN (SELECT ${paired} FROM namesake)
     AND id IN (SELECT id FROM ${unmatched} WHERE has_namesake)`,
  `DELETE FROM ${unmatched} WHERE has_namesake AND id NOT IN (SELECT ${paired} FROM namesake)
     AND (entry IS NULL OR entry NOT IN (SELECT uid FROM namesake))`,
];

/**
 * An entry may only have taken the name of another, as every new note is called "Untitled". If hardly anything of its text
 * has stayed, and another entry has that now, it is this one.
 */
export function pairNamesakes(tempDb: TempDatabase, isWhole: boolean): void {
  tempDb.run("CREATE TEMP TABLE namesake (uid TEXT PRIMARY KEY, old_id INTEGER, new_id INTEGER)");
  tempDb.run(FIND_NAMESAKES);
  if (!tempDb.get(MAY_HAVE_MOVED)) {
    // A single candidate may be in the table, and it must not be taken for one that has moved.
    tempDb.run("DELETE FROM namesake");
    return;
  }
  tempDb.defineFunction("is_another_text", (before, now) =>
    isAnotherText(JSON.parse(before!), JSON.parse(now!)) ? "1" : "0",
  );
  for (const [side] of SIDES) tempDb.run(addEntries(side));
  describeEntries(tempDb);
  for (const [side] of SIDES) tempDb.run(measureTexts(side));
  keepNamesakes(tempDb, KEEP_LIKELY);
  if (!tempDb.get(HAS_NAMESAKES)) return;
  for (const [side] of SIDES) {
    tempDb.run(addTexts(side));
    tempDb.run(`CREATE INDEX temp.idx_${side.unmatched}_entry ON ${side.unmatched} (entry)`);
  }
  keepNamesakes(tempDb, KEEP_OTHER_TEXTS);
  if (!tempDb.get(HAS_NAMESAKES)) return;
  // An entry that had no likely counterpart was left without a digest, and one of the candidates
  // may be that counterpart now.
  digestEntries(tempDb);
  pairEntries(tempDb);
  pairShortTexts(tempDb);
  // An entry that was paired with its own namesake has kept its name, so that is no renaming.
  tempDb.run("DELETE FROM pair WHERE (old_id, new_id) IN (SELECT old_id, new_id FROM namesake)");
  // Each removal can leave another old entry without a pair. If `a` went to `b` and `b` to `c`,
  // but the old `c` has no pair, the first run drops `b` to `c` and the second `a` to `b`.
  if (!isWhole) while (tempDb.run(LEAVE_NAMES).changes > 0);
  keepNamesakes(tempDb, KEEP_PAIRED);
}

function keepNamesakes(tempDb: TempDatabase, sql: string): void {
  tempDb.run(sql);
  for (const [side] of SIDES) for (const step of forgetOthers(side)) tempDb.run(step);
}

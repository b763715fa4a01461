import type { TempDatabase } from "../../framework/temp-database.ts";
import { TELLING_LENGTH } from "./pair-entries.ts";
import { isUnpaired, OLD, type Side, selectPairs } from "./sides.ts";

// A folder is known by the block that stands for it; without one, by the path with which names begin.
const isPath = (folder: string) => `(${folder} LIKE '%/' OR ${folder} LIKE '%!%2F' ESCAPE '!')`;
const liesWithin = (path: string) => `source_uid > ${path} AND source_uid < ${path} || char(1114111)`;

const CREATE_TABLES = [
  "CREATE TEMP TABLE folder_pair (old_folder TEXT PRIMARY KEY, new_folder TEXT UNIQUE) WITHOUT ROWID",
  "CREATE TEMP TABLE folder_member (id INTEGER PRIMARY KEY, folder TEXT)",
  "CREATE INDEX temp.idx_folder_member ON folder_member (folder)",
  "CREATE TEMP TABLE likely_pair (old_id INTEGER PRIMARY KEY, new_id INTEGER UNIQUE)",
];

// The plus has the names found by their order, instead of all that lie in no block for each of the folders.
const FIND_MEMBERS = `
  INSERT INTO folder_member
  SELECT id, container FROM previous_state
  WHERE (is_entry OR is_boundary) AND container IN (SELECT folder FROM gone_entry UNION SELECT uid FROM gone_entry)
  UNION ALL
  SELECT id, folder FROM (SELECT DISTINCT folder FROM gone_entry WHERE ${isPath("folder")})
  CROSS JOIN previous_state ON ${liesWithin("folder")}
  WHERE is_entry AND +container IS NULL AND folder_in(source_uid) = folder`;

// Short notes alone could be any; together, a folder of them is unmistakable.
const FIND_LIKELY = `INSERT INTO likely_pair ${selectPairs(
  (side) => `SELECT * FROM ${side.entries} WHERE is_entry AND characters > 0 AND ${isUnpaired(side)}`,
  ["type", "text", "file_name"],
)}`;

const ADD_KNOWN_FOLDERS = `
  INSERT OR IGNORE INTO folder_pair
  SELECT old.uid, new.uid FROM pair
  CROSS JOIN gone_entry AS old ON old.id = old_id CROSS JOIN new_entry AS new ON new.id = new_id
  WHERE old.uid IN (SELECT folder FROM folder_member)`;

const FIND_FOLDERS = `
  INSERT OR IGNORE INTO folder_pair
  SELECT old_folder, new_folder FROM (
    SELECT member.folder AS old_folder, coalesce(new.container, folder_in(new.source_uid)) AS new_folder,
      count(*) AS received, total(iif(likely.old_id IS NULL, ${TELLING_LENGTH}, entry.characters)) AS characters
    FROM folder_member AS member
    CROSS JOIN previous_state AS old ON old.id = member.id
    LEFT JOIN pair ON pair.old_id = member.id
    LEFT JOIN likely_pair AS likely ON likely.old_id = member.id AND pair.old_id IS NULL
    LEFT JOIN gone_entry AS entry ON entry.id = likely.old_id
    CROSS JOIN new_state AS new ON new.id = coalesce(
      pair.new_id, likely.new_id, (SELECT min(id) FROM new_state WHERE source_uid = old.source_uid))
    GROUP BY 1, 2
  )
  WHERE characters >= ${TELLING_LENGTH}
    AND received * 2 > (SELECT count(*) FROM folder_member WHERE folder = old_folder)
    AND iif(${isPath("new_folder")},
      NOT EXISTS (SELECT 1 FROM previous_state WHERE ${liesWithin("new_folder")}),
      EXISTS (
        SELECT 1 FROM gone_entry AS old JOIN new_entry AS new ON new.type = old.type
        WHERE old.uid = old_folder AND new.uid = new_folder AND new.folder IS NOT old_folder
      ))
  ORDER BY received DESC`;

const PAIR_FOLDERS = `
  INSERT OR IGNORE INTO pair
  SELECT old.id, new.id FROM folder_pair
  CROSS JOIN gone_entry AS old ON old.uid = old_folder CROSS JOIN new_entry AS new ON new.uid = new_folder`;

const placedInPairs = (side: Side) =>
  side === OLD
    ? `SELECT id, type, new_folder AS folder, file_name, place, uid
       FROM gone_entry CROSS JOIN folder_pair ON old_folder = folder WHERE ${isUnpaired(side)}`
    : `SELECT id, type, folder, file_name, place, uid
       FROM new_entry WHERE folder IN (SELECT new_folder FROM folder_pair) AND ${isUnpaired(side)}`;

const PAIR_BY_FILE_NAME = `INSERT INTO pair ${selectPairs(placedInPairs, ["type", "folder", "file_name"])}`;

/**
 * A folder is the new one that got most of what lay in it. If the whole source was read, the same file name is enough there.
 * Goes up and down from folder to folder for as long as it finds any.
 */
export function pairFolders(tempDb: TempDatabase, isWhole: boolean): void {
  for (const sql of CREATE_TABLES) tempDb.run(sql);
  tempDb.run(FIND_MEMBERS);
  tempDb.run(FIND_LIKELY);
  while (tempDb.run(ADD_KNOWN_FOLDERS).changes + tempDb.run(FIND_FOLDERS).changes > 0) {
    tempDb.run(PAIR_FOLDERS);
    if (isWhole) tempDb.run(PAIR_BY_FILE_NAME);
  }
}

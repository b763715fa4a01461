import type { TempDatabase } from "../../framework/temp-database.ts";

const FIND_ABSENT = `
  CREATE TEMP TABLE absent AS SELECT source_uid FROM previous_state EXCEPT SELECT source_uid FROM new_state`;

// With all that they lie in: what is said of a part holds for all below it.
const FIND_CONCERNED = `
  CREATE TEMP TABLE concerned AS
  WITH RECURSIVE above (uid) AS (
    SELECT source_uid FROM absent
    UNION
    SELECT old.container FROM above CROSS JOIN previous_state AS old ON old.source_uid = above.uid
    WHERE old.container IS NOT NULL
  )
  SELECT uid, old.container, old.is_entry, uid IN (SELECT source_uid FROM absent) AS is_absent
  FROM above CROSS JOIN previous_state AS old ON old.source_uid = above.uid`;

const isToldOf = (uid: string, state: "read" | "unread" | "unchanged") => `EXISTS (
  SELECT 1 FROM source_part WHERE name = ${uid} AND kind = 'block' AND state = '${state}')`;
const beginsAs = (uid: string, state: "read" | "unread" | "unchanged") => `EXISTS (
  SELECT 1 FROM source_part
  WHERE kind = 'beginning' AND state = '${state}' AND substr(${uid}, 1, length(name)) = name)`;
// Of roots that begin so, only those count as unread that made no block, and of these only the entries.
const IS_ROOT_UNREAD = "block.is_absent AND (block.is_entry OR block.container IS NULL)";

const JUDGE = `
  CREATE TEMP TABLE judged AS
  WITH RECURSIVE judged (uid, is_read, is_unread, is_unchanged, may_be_unread, may_be_unchanged) AS (
    SELECT uid, is_read, is_unread OR may_be_unread AND ${IS_ROOT_UNREAD},
      is_unchanged OR may_be_unchanged AND ${IS_ROOT_UNREAD}, may_be_unread, may_be_unchanged
    FROM (
      SELECT uid, is_absent, is_entry, container,
        ${isToldOf("uid", "read")} OR ${beginsAs("uid", "read")} AS is_read,
        ${isToldOf("uid", "unread")} AS is_unread, ${isToldOf("uid", "unchanged")} AS is_unchanged,
        ${beginsAs("uid", "unread")} AS may_be_unread, ${beginsAs("uid", "unchanged")} AS may_be_unchanged
      FROM concerned WHERE container IS NULL OR container NOT IN (SELECT source_uid FROM previous_state)
    ) AS block
    UNION ALL
    SELECT block.uid, judged.is_read OR ${isToldOf("block.uid", "read")},
      judged.is_unread OR ${isToldOf("block.uid", "unread")} OR may_be_unread AND ${IS_ROOT_UNREAD},
      judged.is_unchanged OR ${isToldOf("block.uid", "unchanged")} OR may_be_unchanged AND ${IS_ROOT_UNREAD},
      may_be_unread, may_be_unchanged
    FROM judged CROSS JOIN concerned AS block ON block.container = judged.uid
  )
  SELECT uid, is_read, is_unread, is_unchanged, may_be_unchanged FROM judged`;

const STEPS = [
  "CREATE INDEX IF NOT EXISTS idx_prev_state_container ON previous_state (container)",
  FIND_CONCERNED,
  "CREATE INDEX temp.idx_concerned ON concerned (container)",
  JUDGE,
  "CREATE UNIQUE INDEX temp.idx_judged ON judged (uid)",
];

const TABLES = ["absent", "concerned", "judged"];

/** As SQL: those of the missing blocks that fulfil a condition on what the importer has said of the parts they lie in. */
export const selectMissing = (condition: string): string =>
  `SELECT uid AS source_uid FROM concerned AS block CROSS JOIN judged USING (uid) WHERE is_absent AND ${condition}`;

/** Has `work` take over some of what the vault has and the import lacks, if there is anything. */
export function judgeMissing(tempDb: TempDatabase, work: () => void): void {
  try {
    tempDb.run(FIND_ABSENT);
    if (!tempDb.get("SELECT 1 FROM absent LIMIT 1")) return;
    for (const sql of STEPS) tempDb.run(sql);
    work();
  } finally {
    for (const table of TABLES) tempDb.run(`DROP TABLE IF EXISTS temp.${table}`);
  }
}

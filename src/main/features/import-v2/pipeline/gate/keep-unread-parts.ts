import type { PipelineContext } from "../../framework/pipeline-context.ts";
import type { TempDatabase } from "../../framework/temp-database.ts";
import { keepLaterStates } from "./keep-later-states.ts";
import { takeOverBlocks } from "./take-over-blocks.ts";
import { nameKept, tellOfUnread } from "./tell-of-kept.ts";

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
  FIND_CONCERNED,
  "CREATE INDEX temp.idx_concerned ON concerned (container)",
  JUDGE,
  "CREATE UNIQUE INDEX temp.idx_judged ON judged (uid)",
  "CREATE INDEX IF NOT EXISTS idx_prev_state_container ON previous_state (container)",
];

const TABLES = ["absent", "concerned", "judged"];

const selectAbsent = (condition: string) =>
  `SELECT uid AS source_uid FROM concerned AS block CROSS JOIN judged USING (uid) WHERE is_absent AND ${condition}`;
const SELECT_UNCHANGED = selectAbsent("is_unchanged");
const SELECT_UNREAD = selectAbsent("is_unread");
// A folder stays with what lies in it.
const IS_NOT_READ = `NOT is_read AND (
  is_entry OR NOT EXISTS (SELECT 1 FROM previous_state AS child WHERE child.container = uid))`;
const SELECT_SPARED = selectAbsent(`may_be_unchanged AND ${IS_NOT_READ}`);
// Only a piece of these folders was read.
const SELECT_HOLDERS = selectAbsent(
  "NOT is_read AND EXISTS (SELECT 1 FROM new_state AS child WHERE child.container = uid)",
);
const SELECT_OTHERS = selectAbsent(IS_NOT_READ);

const SELECT_TOPMOST = `
  SELECT source_uid FROM kept_block CROSS JOIN previous_state AS old USING (source_uid)
  WHERE old.container IS NULL OR old.container NOT IN (SELECT source_uid FROM kept_block)`;

/**
 * Of what the vault has and the import lacks, only that may go which lies in a part that was read to its end. All else is
 * taken over as it is. What came from chosen files is judged later, by `keepOtherFiles`.
 */
export function keepUnreadParts(context: PipelineContext): void {
  const { tempDb } = context;
  keepLaterStates(context);
  if (hasReadAll(tempDb)) return;
  try {
    tempDb.run(FIND_ABSENT);
    if (!tempDb.get("SELECT 1 FROM absent LIMIT 1")) return;
    for (const sql of STEPS) tempDb.run(sql);
    takeOverBlocks(tempDb, SELECT_UNCHANGED);
    tellOfUnread(context, takeOverBlocks(tempDb, SELECT_UNREAD));
    if (isOfFiles(tempDb)) return;
    takeOverBlocks(tempDb, SELECT_SPARED);
    takeOverBlocks(tempDb, SELECT_HOLDERS);
    takeOverBlocks(tempDb, SELECT_OTHERS, [], () => nameKept(context, SELECT_TOPMOST));
  } finally {
    for (const table of TABLES) tempDb.run(`DROP TABLE IF EXISTS temp.${table}`);
  }
}

const isTold = (tempDb: TempDatabase, condition: string) =>
  tempDb.get(`SELECT 1 FROM source_part WHERE ${condition} LIMIT 1`) !== undefined;

const hasReadAll = (tempDb: TempDatabase) =>
  isTold(tempDb, "name = '' AND kind = 'beginning' AND state = 'read'") && !isTold(tempDb, "state <> 'read'");

const isOfFiles = (tempDb: TempDatabase) => isTold(tempDb, "kind = 'file' AND state = 'read'");

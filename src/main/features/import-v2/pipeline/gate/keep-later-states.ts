import type { PipelineContext } from "../../framework/pipeline-context.ts";

const INDEX = "CREATE INDEX IF NOT EXISTS idx_prev_state_container ON previous_state (container)";

const countTexts = (table: string) =>
  `(SELECT count(*) FROM ${table} AS part WHERE part.container = old.source_uid AND NOT part.is_entry)`;

// What bears no date, such as the name of the account, is as old as its export.
const IS_EARLIER = `(new.mtime < old.mtime AND new.mtime <> 0 OR new.mtime = 0 AND old.mtime = 0 AND
  (SELECT max(mtime) FROM new_state) < (SELECT max(mtime) FROM previous_state))`;

// Not every text that was added or taken away moves the date of its entry.
const FIND_EARLIER = `
  CREATE TEMP TABLE earlier AS
  WITH RECURSIVE earlier (uid) AS (
    SELECT old.source_uid FROM previous_state AS old CROSS JOIN new_state AS new USING (source_uid)
    WHERE (old.is_entry OR NOT old.is_boundary) AND (
      ${IS_EARLIER}
      OR new.mtime = old.mtime AND new.mtime <> 0 AND old.is_entry
        AND ${countTexts("new_state")} < ${countTexts("previous_state")})
    UNION
    SELECT part.source_uid FROM earlier CROSS JOIN new_state AS part ON part.container = uid WHERE NOT part.is_entry
  )
  SELECT uid FROM earlier`;

// Some importers store a text in pieces. Beside those of its new wording, the old ones would say it twice.
const REPLACE_PIECES = `
  INSERT INTO source_part (name, kind, state)
  SELECT old.source_uid, 'block', 'read' FROM previous_state AS old CROSS JOIN new_state AS new USING (source_uid)
  WHERE NOT old.is_entry AND NOT old.is_boundary AND new.content <> old.content`;

// What holds others, such as a project, stays for what the export adds to it.
const KEEP_HOLDERS = `
  UPDATE new_state AS new SET content = old.content, mtime = old.mtime, metadata = old.metadata
  FROM previous_state AS old
  WHERE old.source_uid = new.source_uid AND NOT old.is_entry AND old.is_boundary AND ${IS_EARLIER}`;

const STEPS = [
  INDEX,
  FIND_EARLIER,
  "INSERT INTO source_part (name, kind, state) SELECT uid, 'block', 'unchanged' FROM earlier",
  "DELETE FROM new_state WHERE source_uid IN (SELECT uid FROM earlier)",
  "DROP TABLE earlier",
  REPLACE_PIECES,
  KEEP_HOLDERS,
];

/**
 * An export that nobody has chosen may be an old one. Entries and texts of which the vault has a later state count as
 * unchanged, whatever the export says. To be called before what it lacks is taken over.
 */
export function keepLaterStates({ tempDb, input }: PipelineContext): void {
  if (input.metadata?.keepsAll !== true) return;
  for (const sql of STEPS) tempDb.run(sql);
}

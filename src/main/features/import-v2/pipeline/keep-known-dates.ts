import type { PipelineContext } from "../framework/pipeline-context.ts";

// What an importer can't read is the epoch.
const keepTime = (column: "ctime" | "mtime") => `
  UPDATE new_state SET ${column} = (SELECT ${column} FROM previous_state AS old WHERE old.source_uid = new_state.source_uid)
  WHERE ${column} = 0 AND EXISTS (
    SELECT 1 FROM previous_state AS old WHERE old.source_uid = new_state.source_uid AND old.${column} <> 0)`;

const KEEP_FURTHER_DATES = `
  UPDATE new_state SET additional_dates = (
    SELECT json_patch(old.additional_dates, (
      SELECT json_group_object(key, value) FROM json_each(new_state.additional_dates) WHERE value <> 0))
    FROM previous_state AS old WHERE old.source_uid = new_state.source_uid)
  WHERE source_uid IN (SELECT source_uid FROM previous_state WHERE additional_dates <> '{}') AND EXISTS (
    SELECT 1 FROM previous_state AS old CROSS JOIN json_each(old.additional_dates) AS known
    WHERE old.source_uid = new_state.source_uid AND known.value <> 0
      AND COALESCE(new_state.additional_dates ->> known.key, 0) = 0)`;

/** Has blocks keep the dates that their source no longer tells, or no longer in a way that can be read. */
export function keepKnownDates({ tempDb }: PipelineContext): void {
  for (const sql of [keepTime("ctime"), keepTime("mtime"), KEEP_FURTHER_DATES]) tempDb.run(sql);
}

import type { PipelineContext } from "../framework/pipeline-context.ts";
import { checksumOf } from "./pairing/checksum-of.ts";

/** Of a template behind many Word files. Earlier versions took it for their own. */
const TIME_OF_TEMPLATE = Date.parse("2013-12-23T23:15:00Z");

// What an importer can't read is the epoch.
const keepTime = (column: "ctime" | "mtime") => `
  UPDATE new_state SET ${column} = (SELECT ${column} FROM previous_state AS old WHERE old.source_uid = new_state.source_uid)
  WHERE ${column} = 0 AND EXISTS (
    SELECT 1 FROM previous_state AS old WHERE old.source_uid = new_state.source_uid
      AND old.${column} NOT IN (0, ${TIME_OF_TEMPLATE}))`;

// An event or a birthday may be the first day of 1970. They have a date only if it can be read.
const isKnown = (date: string) =>
  `(${date}.value <> 0 OR ${date}.key IN ('startDate', 'endDate', 'birthday', 'anniversary'))`;

const KEEP_FURTHER_DATES = `
  UPDATE new_state SET additional_dates = (
    SELECT json_patch(old.additional_dates, (
      SELECT json_group_object(key, value) FROM json_each(new_state.additional_dates) AS date WHERE ${isKnown("date")}))
    FROM previous_state AS old WHERE old.source_uid = new_state.source_uid)
  WHERE source_uid IN (SELECT source_uid FROM previous_state WHERE additional_dates <> '{}') AND EXISTS (
    SELECT 1 FROM previous_state AS old CROSS JOIN json_each(old.additional_dates) AS known
    WHERE old.source_uid = new_state.source_uid AND ${isKnown("known")} AND NOT EXISTS (
      SELECT 1 FROM json_each(new_state.additional_dates) AS date WHERE date.key = known.key AND ${isKnown("date")}))`;

// A copy says the same as the original, but is younger. Importers know only files that have kept their names.
const KEEP_AGE_OF_RENAMED = `
  WITH RECURSIVE same_file (uid) AS (
    SELECT new.source_uid FROM previous_state AS old CROSS JOIN new_state AS new USING (source_uid)
    WHERE old.previous_uid IS NOT NULL AND old.is_entry AND json_valid(old.metadata) AND json_valid(new.metadata)
      AND ${checksumOf("old.metadata")} = ${checksumOf("new.metadata")}
    UNION
    SELECT part.source_uid FROM same_file CROSS JOIN new_state AS part ON part.container = uid WHERE NOT part.is_entry
  )
  UPDATE new_state SET ctime = old.ctime, mtime = old.mtime
  FROM same_file CROSS JOIN previous_state AS old ON old.source_uid = uid WHERE new_state.source_uid = uid`;

/** Has blocks keep the dates that their source no longer tells, or no longer in a way that can be read. */
export function keepKnownDates({ tempDb }: PipelineContext): void {
  const steps = [keepTime("ctime"), keepTime("mtime"), KEEP_FURTHER_DATES, KEEP_AGE_OF_RENAMED];
  for (const sql of steps) tempDb.run(sql);
}

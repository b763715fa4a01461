import { ICS_CALENDAR } from "../../../../../../shared/datasources/sources/ics-calendar.ts";
import { parseRecord } from "../../../../../../shared/values.ts";
import type { PipelineContext } from "../../framework/pipeline-context.ts";
import { findOwnName } from "../../plugins/ics-calendar/single-dates.ts";
import { GIVE_NAMES } from "./give-new-names.ts";

const FIND_SINGLE_DATES = `
  SELECT id, source_uid AS uid, metadata FROM previous_state
  WHERE is_entry AND json_valid(metadata) AND metadata ->> '$.original.recurrenceid' IS NOT NULL`;

const ADD_NAME = `
  INSERT INTO renamed SELECT $id, $uid, $name
  WHERE NOT EXISTS (SELECT 1 FROM previous_state WHERE source_uid = $name)`;

// What is attached to a date is called after it.
const ADD_ATTACHED = `
  INSERT INTO renamed
  SELECT part.id, part.source_uid, new_uid || substr(part.source_uid, length(old_uid) + 1)
  FROM renamed CROSS JOIN previous_state AS part ON part.container = old_uid
  WHERE substr(part.source_uid, 1, length(old_uid)) = old_uid`;

/**
 * Earlier versions gave the name of a series to one of its dates if they didn't have the series itself. This date takes a
 * name of its own before anything is compared, or the series would replace it.
 */
export function nameSingleDates({ tempDb, refs }: PipelineContext): void {
  if (refs.datasourceName !== ICS_CALENDAR.id) return;
  tempDb.run("CREATE TEMP TABLE renamed (id INTEGER PRIMARY KEY, old_uid TEXT, new_uid TEXT)");
  const dates = tempDb.all<{ id: number; uid: string; metadata: string }>(FIND_SINGLE_DATES);
  for (const { id, uid, metadata } of dates) {
    const name = findOwnName(uid, parseRecord(metadata) ?? {});
    if (name !== undefined) tempDb.run(ADD_NAME, { id, uid, name });
  }
  tempDb.run("CREATE INDEX IF NOT EXISTS idx_prev_state_container ON previous_state (container)");
  tempDb.run(ADD_ATTACHED);
  for (const sql of GIVE_NAMES) tempDb.run(sql);
  tempDb.run("DROP TABLE temp.renamed");
}

import type { PipelineContext } from "../../framework/pipeline-context.ts";
import type { ReadPlace } from "../followed-place.ts";

const placesOf = (block: string) =>
  `iif(json_valid(${block}.metadata), ${block}.metadata -> '$.sourcePlaces', NULL)`;

/** As SQL: whether an entry wasn't seen at a place, which is a text in JSON. */
export const wasNeverAt = (place: string, block: string): string =>
  `(instr(coalesce(${placesOf(block)}, '""'), ${place}) = 0)`;

/** The same for the place that its source follows. Earlier versions call that place "". */
export const isFromElsewhere = (block: string): string => wasNeverAt(`'""'`, block);

const setPlaces = (places: string) =>
  `json_set(iif(json_valid(new_state.metadata), new_state.metadata, '{}'), '$.sourcePlaces', ${places})`;

const HAS_MARKED = `SELECT 1 FROM previous_state AS old WHERE is_entry AND ${isFromElsewhere("old")} LIMIT 1`;
const KEEP_MARKS = `
  UPDATE new_state SET metadata = ${setPlaces(placesOf("old"))}
  FROM previous_state AS old
  WHERE old.source_uid = new_state.source_uid AND old.is_entry AND ${isFromElsewhere("old")}`;

// What was renamed there has its former name at the source's own place.
const MARK_NEW = `
  UPDATE new_state SET metadata = ${setPlaces("json_array(?)")}
  WHERE is_entry AND NOT EXISTS (
    SELECT 1 FROM previous_state AS old WHERE old.source_uid = new_state.source_uid AND old.previous_uid IS NULL)`;

const MARK_KEPT = `
  UPDATE new_state SET metadata = ${setPlaces("json_array()")}
  WHERE is_entry AND source_uid IN (SELECT source_uid FROM kept_block) AND NOT ${isFromElsewhere("new_state")}`;

/**
 * What was read at the source's own place belongs there. From elsewhere, entries are marked, and stay until that place has
 * them as well.
 */
export function markFromElsewhere({ tempDb }: PipelineContext, place: ReadPlace | undefined): void {
  if (place?.isOwn) return;
  if (tempDb.get(HAS_MARKED)) tempDb.run(KEEP_MARKS);
  if (place?.noted || place?.isOfProgram) tempDb.run(MARK_NEW, place.path);
}

/** The same for what stays although the place of the source lacks it. To be called while `kept_block` lists that. */
export function markKept({ tempDb }: PipelineContext): void {
  tempDb.run(MARK_KEPT);
}

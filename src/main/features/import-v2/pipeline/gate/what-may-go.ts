import type { PipelineContext } from "../../framework/pipeline-context.ts";
import { areFilesNamed } from "../../shared/source-files/earlier-source.ts";
import { findLostDrives, type ReadPlace } from "../followed-place.ts";
import { isRepair } from "../is-repair.ts";
import { isFromElsewhere } from "./places-of-entries.ts";
import { getReadState, isOfFiles } from "./read-state.ts";

/**
 * What an import may take out of the vault of all that it lacks:
 * - nothing, as exports and chosen files only add entries, and bring newer texts;
 * - what was seen at the place or the account that the source follows, and that was read now;
 * - all, since the person has said that there is no more.
 */
export type MayGo = "nothing" | "of-place" | "all";

const HAS_FOUND = `
  SELECT 1 FROM previous_state AS old CROSS JOIN new_state AS new USING (source_uid)
  WHERE old.is_entry AND NOT ${isFromElsewhere("old")} LIMIT 1`;

/** The one place that decides this. To be asked before anything that could not be read is taken over from the vault. */
export function decideWhatMayGo(context: PipelineContext, place: ReadPlace | undefined): MayGo {
  const { input, refs, tempDb } = context;
  // A project's folder is its own, and an interrupted first import has left nothing that anybody knows.
  if (refs.regionScope || refs.eventType !== "update") return "of-place";
  if (isRepair(context)) return "nothing";
  // Nobody knows what a place lacks of which a drive is away.
  if (input.takesOutMissing) return place && findLostDrives(place).length > 0 ? "nothing" : "all";
  if (!place?.isOwn || !place.isFollowed || place.noted?.path !== place.path) return "nothing";
  // Another account has nothing of this one.
  return isReadToEnd(context, place) && tempDb.get(HAS_FOUND) ? "of-place" : "nothing";
}

/** An empty folder may have lost its drive, and so may one within it. */
export const isReadToEnd = ({ tempDb }: PipelineContext, place: ReadPlace): boolean =>
  findLostDrives(place).length === 0 &&
  tempDb.get("SELECT 1 FROM new_state WHERE is_entry LIMIT 1") !== undefined;

/**
 * Whether what was read shows its entries as they are now: at the place of the source, or at that of a document. Of all others,
 * the later state counts.
 */
export function showsPresent(context: PipelineContext, place: ReadPlace | undefined): boolean {
  if (context.refs.eventType !== "update" || context.refs.regionScope !== undefined) return true;
  if (isRepair(context)) return false;
  const state = getReadState(context);
  if (state && isOfFiles(context)) {
    const isAtPlace = place?.isOwn === true || state.start !== "" || state.isVaultUndated === true;
    return state.isOfSamePlace && isAtPlace;
  }
  if (state?.isOlder) return false;
  if (areFilesNamed(context)) return true;
  // What has moved to another place may be an older copy.
  return place?.isOwn === true && place.isFollowed && (place.noted ?? place).path === place.path;
}

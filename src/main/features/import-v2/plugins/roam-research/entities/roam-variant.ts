import { isRoamDailyNoteTitle } from "./is-roam-daily-note-title.ts";
import { type RoamEntity, type RoamVariant, textOf } from "./roam-entity.ts";

/** Nothing for users, windows, settings and whatever else is neither page nor block. */
export function findRoamVariant(entity: RoamEntity): RoamVariant | undefined {
  if (":node/title" in entity) {
    const isDailyNote =
      entity[":log/id"] != null || isRoamDailyNoteTitle(textOf(entity, ":node/title") ?? "");
    return isDailyNote ? "page-daily-note" : "page";
  }
  if (textOf(entity, ":block/string")) return "block";
  // Blocks between others can be empty. The database has no text for some of them.
  return ":block/string" in entity || ":block/parents" in entity ? "block-empty" : undefined;
}

export const isTransformableRoamEntity = (entity: RoamEntity): boolean =>
  findRoamVariant(entity) !== undefined;

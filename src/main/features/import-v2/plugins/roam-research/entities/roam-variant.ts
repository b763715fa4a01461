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
  // Of a deleted page or block, only its place above others may be left.
  const hasPlace = [":block/string", ":block/parents", ":block/children"].some((name) => name in entity);
  return hasPlace ? "block-empty" : undefined;
}

export const isTransformableRoamEntity = (entity: RoamEntity): boolean =>
  findRoamVariant(entity) !== undefined;

/*
 * Describes a row of the CSV table as a note, in the form that entities of a database get: type,
 * properties, shape and flags. buildRoamRowEntityInfo doesn't parse; it expects the text that
 * readRowText made of the same row, and whether that is a page is for the caller to say.
 */
import { DatasourceSubtypes } from "../../../shared/vocabulary/datasource-subtypes.ts";
import { EntityType } from "../../../shared/vocabulary/entity-type.ts";
import { OutlineShapes } from "../../../shared/vocabulary/shapes.ts";
import type { RoamCsvRow } from "../edn/roam-csv-table.ts";
import { flagMedia } from "./build-roam-entity-info.ts";
import { isRoamDailyNoteTitle } from "./is-roam-daily-note-title.ts";
import { type RoamText, readRoamText } from "./roam-text.ts";

/**
 * An empty string gives way to the title as a missing one does, which "??" wouldn't do.
 */
export const readRowText = ({ string, title = "" }: RoamCsvRow): RoamText => readRoamText(string || title);

/** Describes a page or block of the table. */
export function buildRoamRowEntityInfo(row: RoamCsvRow, isPage: boolean, text: RoamText) {
  const { title = "" } = row;
  // A block with a date as its title is no daily note.
  const isDailyNote = isPage && isRoamDailyNoteTitle(title);
  const flags = flagMedia(text);
  return {
    entity: {
      type: EntityType.Note,
      subtype: isPage ? DatasourceSubtypes.Roam.page : DatasourceSubtypes.Roam.block,
      properties: {
        title,
        source_page: isPage ? title : undefined,
        tags: listUnlessEmpty(text.tags),
        created_at: row["create-time"] || undefined,
        updated_at: row["edit-time"] || undefined,
        has_backlinks: false,
        has_forward_links: text.pageLinks.length > 0,
        forward_links: listUnlessEmpty(text.pageLinks),
        has_media: flags.hasImage,
        word_count: text.wordCount,
        is_daily_note: isDailyNote,
      },
    },
    shape: isPage
      ? OutlineShapes.container.page(isDailyNote ? ["daily"] : [])
      : OutlineShapes.container.block(),
    propertyFlags: {
      ...flags,
      hasAttachments: false,
      hasLink: text.pageLinks.length + text.blockRefs.length > 0,
    },
  };
}

/**
 * Leaves a property undefined instead of storing an empty list.
 */
const listUnlessEmpty = (texts: readonly string[]) => (texts.length > 0 ? texts : undefined);

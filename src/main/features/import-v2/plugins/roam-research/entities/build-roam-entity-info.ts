/*
 * Turns an entity of a Roam database into the description of a note. findRoamVariant decides first
 * whether it is a page, a block or neither, and neither ends the work with undefined. The text is
 * parsed once, and media flags, components and links all come from that one result. describeNote
 * gives the properties that pages and blocks share; describePage or describeBlock spreads them and
 * adds its own. Users and the page of a block are known by number only, so they are looked up in
 * the database.
 */
import { toISOString } from "../../../shared/to-iso-string.ts";
import { DatasourceSubtypes } from "../../../shared/vocabulary/datasource-subtypes.ts";
import { EntityType } from "../../../shared/vocabulary/entity-type.ts";
import { OutlineShapes } from "../../../shared/vocabulary/shapes.ts";
import type { EmbeddedEntity } from "../../ai-conversations/embedded-entity.ts";
import { collectRoamComponentEntities } from "./component-entities.ts";
import { isRoamDailyNoteTitle } from "./is-roam-daily-note-title.ts";
import {
  findEntity,
  listOf,
  type RoamDatabase,
  type RoamEntity,
  type RoamVariant,
  textOf,
} from "./roam-entity.ts";
import { type RoamText, readRoamText } from "./roam-text.ts";
import { findRoamVariant } from "./roam-variant.ts";

/** Describes a page or block of a graph's database; nothing else of it. What isn't known is undefined. */
export function buildRoamEntityInfo(entity: RoamEntity, database: RoamDatabase) {
  const variant = findRoamVariant(entity);
  if (!variant) return undefined;
  // Holds for "page" and "page-daily-note", but not for "block" and "block-empty".
  const isPage = variant.startsWith("page");
  const title = textOf(entity, ":node/title");
  const string = textOf(entity, ":block/string");
  // Blocks have their text in the string, pages in the title. textOf gives undefined for an empty
  // string, so that falls through to the title, too.
  const text = readRoamText(string ?? title ?? "");
  // Components come from a block's string alone, not from markup in a title.
  const hasComponents = string && text.images.length + text.components.length > 0;
  const components = hasComponents ? collectRoamComponentEntities(text) : [];
  // Goes by the title alone and marks the shape; is_daily_note follows the variant, for which a
  // ":log/id" is enough.
  const isDated = title !== undefined && isRoamDailyNoteTitle(title);
  const media = flagMedia(text);
  const note = describeNote(entity, text, media, database);
  return {
    entity: {
      type: EntityType.Note,
      subtype: isPage ? DatasourceSubtypes.Roam.page : DatasourceSubtypes.Roam.block,
      properties: isPage
        ? describePage(note, entity, variant, title)
        : describeBlock(note, entity, variant, database),
    },
    component_entities: components.length > 0 ? (components as readonly EmbeddedEntity[]) : undefined,
    shape: isPage ? OutlineShapes.container.page(isDated ? ["daily"] : []) : OutlineShapes.container.block(),
    propertyFlags: { ...media, hasAttachments: components.length > 0, hasLink: text.hasLink },
  };
}

/**
 * An embed counts if it has a value: "{{pdf: f.pdf}}" sets hasDocument, a bare "{{pdf}}" doesn't.
 * Rows of the CSV table get their flags here as well.
 */
export function flagMedia({ images, components, codeBlockCount }: RoamText) {
  const hasEmbed = (...kinds: readonly string[]) =>
    components.some(({ kind, value }) => kinds.includes(kind) && value);
  return {
    hasImage: images.length > 0,
    hasVideo: hasEmbed("youtube", "video"),
    hasAudio: false,
    hasDocument: hasEmbed("pdf"),
    hasCodeBlock: codeBlockCount > 0,
  };
}

function describeNote(
  entity: RoamEntity,
  text: RoamText,
  { hasImage, hasVideo, hasDocument }: ReturnType<typeof flagMedia>,
  database: RoamDatabase,
) {
  // The casts check nothing at run time: an entity without a time passes undefined on to
  // toISOString, and a null from there becomes undefined. Where no user is found, the first of an
  // empty list leaves author or updated_by undefined.
  return {
    created_at: toISOString(entity[":create/time"] as number) ?? undefined,
    updated_at: toISOString(entity[":edit/time"] as number) ?? undefined,
    author: nameUsers(entity[":create/user"], database)[0],
    updated_by: nameUsers(entity[":edit/user"], database)[0],
    has_backlinks: false,
    has_forward_links: text.pageLinks.length > 0,
    forward_links: text.pageLinks.length > 0 ? text.pageLinks : undefined,
    has_media: hasImage || hasVideo || hasDocument,
    word_count: text.wordCount,
    is_daily_note: false,
    seen_by: entity[":edit/seen-by"] == null ? undefined : nameUsers(entity[":edit/seen-by"], database),
    has_attributes: entity[":entity/attrs"] == null ? undefined : true,
  };
}

type NoteProperties = ReturnType<typeof describeNote>;

function describePage(
  note: NoteProperties,
  entity: RoamEntity,
  variant: RoamVariant,
  title: string | undefined,
) {
  // The shared properties are spread first, so that is_daily_note here replaces the false that
  // describeNote sets.
  const { ":block/children": children, ":block/refs": refs, ":log/id": logId } = entity;
  const isDailyNote = variant === "page-daily-note";
  return {
    ...note,
    variant,
    title,
    source_page: title,
    is_daily_note: isDailyNote,
    daily_note_date: isDailyNote ? (toISOString(logId as number) ?? undefined) : undefined,
    log_id: isDailyNote ? (logId ?? undefined) : undefined,
    has_children: Array.isArray(children),
    child_count: Array.isArray(children) ? children.length : 0,
    ref_count: refs == null ? undefined : listOf(refs).length,
  };
}

function describeBlock(
  note: NoteProperties,
  entity: RoamEntity,
  variant: RoamVariant,
  database: RoamDatabase,
) {
  // May be undefined, if the block names no page or the database lacks it. textOf accepts that,
  // and the fields of the page stay undefined.
  const page = findEntity(database, entity[":block/page"]);
  const pageTitle = textOf(page, ":node/title");
  return {
    ...note,
    variant,
    source_page: pageTitle,
    sequence: entity[":block/order"] ?? undefined,
    is_open: entity[":block/open"] ?? undefined,
    is_empty: variant === "block-empty",
    page_uid: textOf(page, ":block/uid"),
    page_title: pageTitle,
  };
}

function nameUsers(ids: unknown, database: RoamDatabase): string[] {
  // A user without a display name goes by the uid. One that has neither, or isn't found, adds
  // nothing, so the result can be shorter than the ids and places don't match.
  return listOf(ids).flatMap((id) => {
    const user = findEntity(database, id);
    return textOf(user, ":user/display-name") ?? textOf(user, ":user/uid") ?? [];
  });
}

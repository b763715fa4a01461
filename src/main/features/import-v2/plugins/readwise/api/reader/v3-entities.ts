import { DatasourceSubtypes } from "../../../../shared/vocabulary/datasource-subtypes.ts";
import { EntityType } from "../../../../shared/vocabulary/entity-type.ts";
import { DEFAULT_PROPERTY_FLAGS } from "../../../../shared/vocabulary/property-flags.ts";
import { ListShapes } from "../../../../shared/vocabulary/shapes.ts";
import type { V3Document } from "../readwise-api-records.ts";

const tagNamesOf = ({ tags }: V3Document): string[] => Object.keys(tags ?? {});

export function extractV3CitationEntity(document: V3Document) {
  const { title, author, category, summary, location } = document;
  return {
    entity: {
      type: EntityType.Citation,
      subtype: DatasourceSubtypes.Readwise.source,
      properties: {
        title,
        author,
        sourceType: category,
        platform: "readwise-reader",
        sourceUrl: document.source_url,
        siteName: document.site_name,
        summary,
        wordCount: document.word_count,
        readingProgress: document.reading_progress,
        imageUrl: document.image_url,
        publishedDate: document.published_date,
        location,
        tags: tagNamesOf(document),
        // What the user says about the document itself.
        ...(document.notes && { notes: document.notes }),
      },
    },
    shape: ListShapes.container.source(),
    propertyFlags: {
      ...DEFAULT_PROPERTY_FLAGS,
      hasImage: Boolean(document.image_url),
      hasVideo: category === "video",
      hasDocument: category === "pdf" || category === "epub",
      hasLink: Boolean(document.source_url),
    },
  };
}

/** The service has put the text of highlights into several fields over time. */
export const textOfHighlight = ({ title, summary, content }: V3Document): string =>
  title || summary || content || "";

export const textOfNote = ({ notes, title, content }: V3Document): string => notes || title || content || "";

export function extractV3HighlightEntity(highlight: V3Document, hasNotes: boolean) {
  return {
    entity: {
      type: EntityType.Highlight,
      subtype: DatasourceSubtypes.Readwise.highlight,
      properties: {
        text: textOfHighlight(highlight),
        sourceUrl: highlight.source_url,
        tags: tagNamesOf(highlight),
      },
    },
    shape: hasNotes ? ListShapes.container.highlight() : ListShapes.item.highlight(),
    propertyFlags: { ...DEFAULT_PROPERTY_FLAGS, hasLink: Boolean(highlight.source_url) },
  };
}

export function extractV3NoteEntity(note: V3Document) {
  return {
    entity: { type: EntityType.Note, subtype: "block", properties: { content: textOfNote(note) } },
    shape: ListShapes.item.note(),
    propertyFlags: DEFAULT_PROPERTY_FLAGS,
  };
}

/** What is kept of a document as the service has it. */
export function curateV3Original(document: V3Document) {
  const { id, url, source_url, category, parent_id, site_name, word_count, reading_progress } = document;
  const { location, published_date, saved_at } = document;
  const { first_opened_at, last_opened_at, last_moved_at } = document;
  return {
    id,
    url,
    source_url,
    category,
    parent_id,
    site_name,
    word_count,
    reading_progress,
    location,
    published_date,
    saved_at,
    first_opened_at,
    last_opened_at,
    last_moved_at,
  };
}

import { DatasourceSubtypes } from "../../../../shared/vocabulary/datasource-subtypes.ts";
import { EntityType } from "../../../../shared/vocabulary/entity-type.ts";
import { DEFAULT_PROPERTY_FLAGS } from "../../../../shared/vocabulary/property-flags.ts";
import { ListShapes } from "../../../../shared/vocabulary/shapes.ts";
import { findLinks } from "../../find-links.ts";
import { type HighlightVariant, highlightVariantOf } from "../../highlight-variant.ts";
import type { V2Book, V2Highlight } from "../readwise-api-records.ts";

export function extractV2CitationEntity(book: V2Book) {
  return {
    entity: {
      type: EntityType.Citation,
      subtype: DatasourceSubtypes.Readwise.source,
      properties: {
        title: book.title,
        author: book.author,
        sourceType: book.category,
        platform: book.source,
        sourceUrl: book.source_url,
        asin: book.asin,
        coverImageUrl: book.cover_image_url,
        readwiseUrl: book.readwise_url,
        // What the user says about the book itself.
        ...(book.document_note && { notes: book.document_note }),
      },
    },
    shape: ListShapes.container.source(),
    propertyFlags: {
      ...DEFAULT_PROPERTY_FLAGS,
      hasImage: Boolean(book.cover_image_url),
      hasLink: Boolean(book.source_url || book.asin),
    },
  };
}

export function extractV2HighlightEntity(highlight: V2Highlight, hasNote: boolean, book: V2Book) {
  const links = findLinks(highlight.text);
  const variant = detectHighlightVariant(highlight, hasNote);
  return {
    entity: {
      type: EntityType.Highlight,
      subtype: DatasourceSubtypes.Readwise.highlight,
      variant,
      properties: {
        text: highlight.text,
        source_title: book.title || undefined,
        source_author: book.author || undefined,
        source_url: book.source_url || undefined,
        highlighted_at: highlight.highlighted_at || undefined,
        location: mapLocation(highlight.location, highlight.location_type),
        locationType: highlight.location_type,
        note: highlight.note?.trim() || undefined,
        color: highlight.color,
        isFavorite: highlight.is_favorite,
        tags: tagNamesOf(highlight),
        readwiseUrl: highlight.readwise_url,
        variant,
      },
    },
    ...(links.length > 0 && { component_entities: links }),
    shape: hasNote ? ListShapes.container.highlight() : ListShapes.item.highlight(),
    propertyFlags: { ...DEFAULT_PROPERTY_FLAGS, hasLink: Boolean(highlight.url) || links.length > 0 },
  };
}

export const tagNamesOf = ({ tags }: V2Highlight): string[] => (tags ?? []).map(({ name }) => name);

export function detectHighlightVariant(highlight: V2Highlight, hasNote: boolean): HighlightVariant {
  const hasTags = tagNamesOf(highlight).length > 0;
  return highlightVariantOf({ hasNote, hasTags, hasColor: Boolean(highlight.color) });
}

/** Only pages and offsets mean something to a reader. */
export function mapLocation(location: V2Highlight["location"], type: V2Highlight["location_type"]) {
  if (location === null || location === undefined || location === "" || !type) return undefined;
  if (type === "page") return { page: Number(location) };
  return type === "offset" ? { position: Number(location) } : {};
}

interface Highlighted {
  readonly highlightText: string;
  readonly bookTitle: string;
  readonly bookAuthor: string | null | undefined;
}

export function extractV2NoteEntity(note: string, highlighted: Highlighted) {
  const properties = { content: note, ...highlighted };
  return {
    entity: { type: EntityType.Note, subtype: "block", properties },
    shape: ListShapes.item.note(),
    propertyFlags: DEFAULT_PROPERTY_FLAGS,
  };
}

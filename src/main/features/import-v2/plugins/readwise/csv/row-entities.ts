import type { ComponentEntity } from "../../../parsing/component-entity.ts";
import { DatasourceSubtypes } from "../../../shared/vocabulary/datasource-subtypes.ts";
import { EntityType } from "../../../shared/vocabulary/entity-type.ts";
import { DEFAULT_PROPERTY_FLAGS } from "../../../shared/vocabulary/property-flags.ts";
import { ListShapes } from "../../../shared/vocabulary/shapes.ts";
import { parseTags } from "../../../shared/vocabulary/source-tags.ts";
import { findLinks } from "../find-links.ts";
import type { HighlightVariant } from "../highlight-variant.ts";
import { parseReadwiseDate } from "../readwise-dates.ts";
import { inferSourceType } from "./infer-source-type.ts";
import type { ReadwiseRow } from "./readwise-row.ts";
import { ReadwiseVariantDetector } from "./readwise-variant-detector.ts";

const PRODUCT_SITE = "https://www.amazon.com";

const productPageOf = (amazonBookId: string | undefined): string | undefined =>
  amazonBookId ? `${PRODUCT_SITE}/dp/${amazonBookId}` : undefined;

export function extractUrlComponents(row: ReadwiseRow): ComponentEntity[] {
  return findLinks(row.Highlight ?? "");
}

export function extractComponentEntities(row: ReadwiseRow): ComponentEntity[] | undefined {
  const links = extractUrlComponents(row);
  return links.length > 0 ? links : undefined;
}

/** The time given is for a highlight that doesn't tell its own. */
export function mapHighlightProperties(row: ReadwiseRow, variant: HighlightVariant, otherwise: Date) {
  const tags = [...new Set([...parseTags(row.Tags), ...parseTags(row["Document tags"])])];
  return {
    source_title: row["Book Title"],
    source_author: row["Book Author"] || undefined,
    source_url: productPageOf(row["Amazon Book ID"]),
    highlighted_at: (parseReadwiseDate(row["Highlighted at"]) ?? otherwise).toISOString(),
    location: mapRowLocation(row),
    tags: tags.length > 0 ? tags : undefined,
    note: row.Note || undefined,
    color: row.Color || undefined,
    is_favorite: false,
    variant,
  };
}

function mapRowLocation({ Location: place, "Location Type": type }: ReadwiseRow) {
  if (!place || !type) return undefined;
  if (type === "page") return { page: leadingInteger(place) };
  return type === "offset" ? { position: leadingInteger(place) } : {};
}

/** Null when the cell begins with something else. */
export function leadingInteger(cell: string): number | null {
  const number = Number.parseInt(cell, 10);
  return Number.isNaN(number) ? null : number;
}

export function extractHighlightEntity(row: ReadwiseRow, otherwise: Date) {
  const component_entities = extractComponentEntities(row);
  const hasNote = Boolean(row.Note || row["Highlight Note"]);
  const variant = ReadwiseVariantDetector.detectVariant(row);
  return {
    entity: {
      type: EntityType.Highlight,
      subtype: DatasourceSubtypes.Readwise.highlight,
      properties: mapHighlightProperties(row, variant, otherwise),
    },
    component_entities,
    shape: hasNote ? ListShapes.container.highlight() : ListShapes.item.highlight(),
    propertyFlags: { ...DEFAULT_PROPERTY_FLAGS, hasLink: component_entities !== undefined },
  };
}

export function extractNoteEntity(row: ReadwiseRow) {
  const properties = {
    content: row.Note || row["Highlight Note"] || "",
    highlightText: row.Highlight,
    bookTitle: row["Book Title"],
    bookAuthor: row["Book Author"],
  };
  return {
    entity: { type: EntityType.Note, subtype: "block", properties },
    shape: ListShapes.item.note(),
    propertyFlags: DEFAULT_PROPERTY_FLAGS,
  };
}

export function mapCitationProperties(
  title: string,
  author: string,
  amazonBookId: string | undefined,
  accessedAt: Date,
) {
  return {
    title,
    author: author || undefined,
    source_url: productPageOf(amazonBookId),
    source_type: inferSourceType(title, author),
    accessed_at: accessedAt.toISOString(),
    is_favorite: false,
  };
}

export function extractCitationEntity(
  title: string,
  author: string,
  amazonBookId: string | undefined,
  accessedAt: Date,
) {
  return {
    entity: {
      type: EntityType.Citation,
      subtype: DatasourceSubtypes.Readwise.source,
      properties: mapCitationProperties(title, author, amazonBookId, accessedAt),
    },
    shape: ListShapes.container.source(),
    propertyFlags: { ...DEFAULT_PROPERTY_FLAGS, hasLink: Boolean(amazonBookId) },
  };
}

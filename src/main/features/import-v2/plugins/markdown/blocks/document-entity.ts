import type { PlainRecord } from "../../../../../../../shared/values.ts";
import type { BlockMetadata } from "../../../framework/block-metadata.ts";
import { DatasourceSubtypes } from "../../../shared/vocabulary/datasource-subtypes.ts";
import { EntityType } from "../../../shared/vocabulary/entity-type.ts";
import { markdownPropertyFlags } from "../../../shared/vocabulary/markdown-property-flags.ts";
import { DocumentShapes } from "../../../shared/vocabulary/shapes.ts";
import type { ContentStatistics } from "./analyze-markdown-content.ts";
import { extractComponentEntities } from "./document-components.ts";
import { MarkdownVariantDetector } from "./markdown-variant-detector.ts";

export interface NoteText {
  readonly title: string;
  /** Without the properties at its top. */
  readonly body: string;
  /** Of a huge note `body` is only the beginning. */
  readonly bodyLength: number;
  readonly frontmatter: PlainRecord | null;
  readonly statistics: ContentStatistics;
}

/** What the first block of a note is about. */
export function extractDocumentEntity(note: NoteText): BlockMetadata {
  const components = extractComponentEntities(note.body);
  return {
    entity: {
      type: EntityType.Document,
      subtype: DatasourceSubtypes.Markdown.file,
      properties: mapDocumentProperties(note),
    },
    shape: DocumentShapes.container.file(),
    propertyFlags: markdownPropertyFlags(note.body),
    ...(components.length > 0 && { component_entities: components }),
  };
}

/** A time that the note doesn't tell is left out: any other would change it at each import. */
function mapDocumentProperties({ title, body, bodyLength, frontmatter, statistics }: NoteText): PlainRecord {
  const { title: ownTitle, author, created, date, updated, modified, tags } = frontmatter ?? {};
  return {
    title: ownTitle || title,
    author: author || undefined,
    created_at: created || date || undefined,
    updated_at: updated || modified || undefined,
    tags: tags || undefined,
    file_type: "markdown",
    file_size: bodyLength,
    word_count: statistics.wordCount,
    has_extracted_text: true,
    has_attachments: statistics.imageCount > 0,
    is_encrypted: false,
    is_archived: false,
    variant: MarkdownVariantDetector.detect(body),
  };
}

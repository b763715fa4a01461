/*
 * Adds up to three stored preview pictures to each bookmark folder on a page of tree blocks.
 * Folders are recognised by their metadata, and each one costs a query that joins its bookmarks to
 * previews by address. Other blocks pass through unchanged, and a folder without pictures gets no
 * cover member.
 */
import { z } from "zod";
import type { StoredCoverImage, UiTreeBlock } from "../../../../../shared/data-grid/ui-tree-block.ts";
import { isRecord, parseRecord } from "../../../../../shared/values.ts";
import type { QueryConnection } from "../../../database/connection/query-connection.ts";

/**
 * Limits pictures, not bookmarks: a bookmark with two matching previews takes two of the three
 * places.
 */
const COVERS_PER_FOLDER = 3;

/**
 * A member of the wrong type is dropped by itself, so a bad width does not cost the picture its
 * alternative text.
 */
const ImageSchema = z.object({
  alt: z.string().optional().catch(undefined),
  width: z.number().optional().catch(undefined),
  height: z.number().optional().catch(undefined),
});

interface CoverRow {
  readonly sha256: string;
  readonly title: string | null;
  readonly image: string | null;
}

/**
 * The address in the entity goes first; the original one is used only where that is null.
 */
const URL_OF_CHILD = `coalesce(
  json_extract(child.metadata, '$.entity.properties.url'), json_extract(child.metadata, '$.original.url'))`;

/** The first bookmarks of a folder whose previews have a stored picture. The plus keeps SQLite off the status index. */
const SELECT_COVERS = `
  SELECT preview.image_resource_sha256 AS sha256, preview.title, preview.image_json AS image
  FROM block AS child INDEXED BY idx_block_container_sequence CROSS JOIN link_preview AS preview
  WHERE child.container = ? AND CASE WHEN json_valid(child.metadata) THEN
      json_extract(child.metadata, '$.entity.type') = 'Bookmark'
      OR json_extract(child.metadata, '$.shape[0]') = 'list'
        AND json_extract(child.metadata, '$.shape[1]') = 'item'
        AND json_extract(child.metadata, '$.shape[2]') = 'bookmark' END
    AND (preview.source_url = ${URL_OF_CHILD} OR preview.normalized_url = ${URL_OF_CHILD})
    AND +preview.status = 'ready' AND preview.image_resource_sha256 IS NOT NULL
  ORDER BY child.sequence, child._id, preview.updated_at DESC LIMIT ${COVERS_PER_FOLDER}`;

const HAS_PICTURES = "SELECT 1 FROM link_preview WHERE image_resource_sha256 IS NOT NULL LIMIT 1";

/** Gives bookmark folders the pictures of their first bookmarks. */
export function withFolderCovers<Block extends UiTreeBlock<StoredCoverImage>>(
  db: QueryConnection,
  blocks: readonly Block[],
): Block[] {
  // One cheap look for any picture at all spares a query for each folder in a vault that has none.
  if (!blocks.some(isFilledBookmarkFolder) || !db.get(HAS_PICTURES)) return [...blocks];
  return blocks.map((block) => {
    if (!isFilledBookmarkFolder(block)) return block;
    const covers = db.all<CoverRow>(SELECT_COVERS, block._id).map(toCover);
    return covers.length > 0 ? { ...block, bookmarkFolderCoverImages: covers } : block;
  });
}

function isFilledBookmarkFolder({ treeHasChildren, metadata }: UiTreeBlock<StoredCoverImage>): boolean {
  // The folder must also have children in sight, so one whose children are all filtered away gets
  // no covers.
  const { entity } = metadata;
  return (
    treeHasChildren &&
    isRecord(entity) &&
    entity.type === "Collection" &&
    entity.subtype === "bookmark-collection"
  );
}

function toCover({ sha256, title, image }: CoverRow): StoredCoverImage {
  // The schema passes on only the three members it names, so the stored image can overwrite
  // neither the hash nor the title, and an address in it is lost.
  return { sha256, title, ...ImageSchema.parse(parseRecord(image) ?? {}) };
}

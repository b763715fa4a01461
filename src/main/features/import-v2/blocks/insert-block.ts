/*
 * Writes one row to the block table, with its annotations and dates, and returns the row id and
 * root id under which further blocks can be placed. The container is looked up in the places held
 * by the context, so it has to be there before its children come. Root and path are derived from
 * it first, as the statement needs them, while journal, annotations and dates wait for the number
 * that the insert yields.
 */
import type { QueryConnection } from "../../../database/connection/query-connection.ts";
import type { WriteBlockRow } from "../framework/write-block-row.ts";
import { annotationColumns, insertBlockAnnotations } from "./block-annotations.ts";
import { insertBlockDates } from "./block-dates.ts";
import { extractPropertyText } from "./block-metadata.ts";
import type { BlockPlace } from "./block-places.ts";
import { isOrphan } from "./is-orphan.ts";
import { toStructureType } from "./to-structure-type.ts";
import { recordEffect, type WriteContext } from "./write-context.ts";

/**
 * Values are bound by position, so annotationColumns has to yield exactly three, in this order. No
 * _id is given, which leaves the numbering to SQLite.
 */
const INSERT_BLOCK = `
  INSERT INTO block (
    source_uid, content, property_text, sequence, ctime, mtime, datastore, structure_type, is_boundary, is_entry,
    container, root_id, annotations_text, annotations_blocks, annotations_marks, id_path, metadata
  ) VALUES (?, ?, ?, ?, ?, ?, ?, ?, ?, ?, ?, ?, ?, ?, ?, ?, ?)`;

/** Adds a block below its container, or as a root when the vault does not have the container. */
export function insertBlock(context: WriteContext, row: WriteBlockRow): BlockPlace {
  const { vault, typeIds, datastoreId } = context;
  const container = context.places.get(row.container);
  // Null here and in root_id marks a block that stands at the top.
  const containerRowId = container?.rowId ?? null;
  const rootId = resolveRootId(row.level, container);
  const structureType = toStructureType(row.structure_type);
  const { lastInsertRowid } = vault.run(
    INSERT_BLOCK,
    row.source_uid,
    row.content,
    extractPropertyText(row.metadata),
    row.sequence,
    row.ctime,
    row.mtime,
    datastoreId,
    structureType,
    Number(row.is_boundary),
    Number(row.is_entry),
    containerRowId,
    rootId,
    ...annotationColumns(row),
    container && isOrphan(row) ? pathBelow(vault, container) : JSON.stringify(row.id_path),
    row.metadata,
  );
  const rowId = Number(lastInsertRowid);
  if (context.journal) {
    const { source_uid, content, sequence, ctime, mtime } = row;
    const isBoundary = Number(row.is_boundary);
    recordEffect(context, {
      effectType: "block_insert",
      targetId: source_uid,
      newState: {
        ...{ id: rowId, source_uid, content, sequence, ctime, mtime },
        ...{ datastoreId, structureType, isBoundary, containerRowId, rootId },
      },
    });
  }
  insertBlockAnnotations(vault, typeIds, rowId, row.offset_content);
  insertBlockDates(vault, typeIds, rowId, row.additional_dates);
  return { rowId, rootId };
}

// The container of a block on the second level is a root, even when its own pointer wrongly names another.
function resolveRootId(level: number, container: BlockPlace | undefined): number | null {
  if (!container) return null;
  // On level 2, a container with rowId 7 and rootId 3 gives 7; on level 3 it gives 3, or 7 if its
  // rootId is null.
  return level === 2 ? container.rowId : (container.rootId ?? container.rowId);
}

function pathBelow(vault: QueryConnection, { rowId }: BlockPlace): string {
  // '$[#]' appends behind the last element: a container "b" with the path ["a"] gives ["a","b"].
  // The container's row must exist, or reading the path throws.
  const sql = "SELECT json_insert(id_path, '$[#]', source_uid) AS path FROM block WHERE _id = ?";
  return vault.get<{ path: string }>(sql, rowId)!.path;
}

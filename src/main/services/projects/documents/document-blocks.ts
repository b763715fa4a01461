import { randomUUID } from "node:crypto";
import type { DocumentBlock, DocumentBlockInput } from "../../../../../shared/projects/project-documents.ts";
import type { QueryConnection } from "../../../database/connection/query-connection.ts";
import type { DocumentRoot } from "./document-root.ts";

interface BlockRow extends Omit<DocumentBlock, "metadata"> {
  readonly metadata: string | null;
}

export interface NewDocumentBlock {
  readonly sourceUid: string;
  readonly content: string;
  readonly markdown: string;
  readonly sequence: number;
  readonly metadata: string;
}

/** The paragraphs of a document in their order, without what lies below them. */
export function listBlocks(
  vault: QueryConnection,
  { rootBlockId, datastoreId }: DocumentRoot,
): DocumentBlock[] {
  const rows = vault.all<BlockRow>(
    `SELECT _id, source_uid AS sourceUid, content, coalesce(property_text, '') AS markdown, sequence,
       structure_type AS structureType, container, metadata, ctime AS createdTime, mtime AS editedTime
     FROM block WHERE container = ? AND datastore = ? ORDER BY sequence, _id`,
    rootBlockId,
    datastoreId,
  );
  return rows.map((row) => ({ ...row, metadata: parseBlockMetadata(row.metadata) }));
}

/** Adds a block at the end of the document. */
export function appendBlock(
  vault: QueryConnection,
  root: DocumentRoot,
  { content, structureType, metadata = { type: structureType ?? "note" } }: DocumentBlockInput,
): DocumentBlock {
  const sequence = nextSequence(vault, root);
  const sourceUid = createBlockUid();
  const now = Date.now();
  const block = { sourceUid, content, markdown: "", sequence, metadata: JSON.stringify(metadata) };
  return {
    _id: insertBlock(vault, root, block, now),
    ...block,
    metadata,
    structureType: structureType ?? null,
    container: root.rootBlockId,
    createdTime: now,
    editedTime: now,
  };
}

export function insertBlock(
  vault: QueryConnection,
  { rootUid, rootBlockId, datastoreId }: DocumentRoot,
  { sourceUid, content, markdown, sequence, metadata }: NewDocumentBlock,
  now: number,
): number {
  const { lastInsertRowid } = vault.run(
    `INSERT INTO block (source_uid, content, property_text, sequence, ctime, mtime, datastore, container, root_id,
       annotations_text, annotations_blocks, annotations_marks, metadata, id_path)
     VALUES (?, ?, ?, ?, ?, ?, ?, ?, ?, ?, '[]', '[]', ?, ?)`,
    sourceUid,
    content,
    markdown,
    sequence,
    now,
    now,
    datastoreId,
    rootBlockId,
    rootBlockId,
    // Whatever shows blocks shows their annotated text.
    content,
    metadata,
    JSON.stringify([rootUid, sourceUid]),
  );
  return Number(lastInsertRowid);
}

/** False where the document holds no such block. */
export function updateBlockText(
  vault: QueryConnection,
  { rootBlockId, datastoreId }: DocumentRoot,
  sourceUid: string,
  content: string,
): boolean {
  // Whoever finds markdown reads it before the content.
  const { changes } = vault.run(
    `UPDATE block SET content = :content, annotations_text = :content, mtime = :now,
       property_text = iif(coalesce(property_text, '') = '', property_text, :content)
     WHERE datastore = :datastoreId AND source_uid = :sourceUid AND container = :rootBlockId`,
    { content, now: Date.now(), datastoreId, sourceUid, rootBlockId },
  );
  return changes > 0;
}

/** False where the block is still there afterwards: in another document, or deeper in this one. */
export function deleteBlock(
  vault: QueryConnection,
  { rootBlockId, datastoreId }: DocumentRoot,
  sourceUid: string,
): boolean {
  vault.run(
    "DELETE FROM block WHERE datastore = ? AND source_uid = ? AND container = ?",
    datastoreId,
    sourceUid,
    rootBlockId,
  );
  return !hasBlock(vault, datastoreId, sourceUid);
}

export function hasBlock(vault: QueryConnection, datastoreId: number, sourceUid: string): boolean {
  const sql = "SELECT 1 FROM block WHERE datastore = ? AND source_uid = ?";
  return vault.get(sql, datastoreId, sourceUid) !== undefined;
}

export function createBlockUid(): string {
  return `project_block_${randomUUID()}`;
}

/** Null for whatever holds no members. */
export function parseBlockMetadata(text: string | null): Record<string, unknown> | null {
  if (!text) return null;
  try {
    const value: unknown = JSON.parse(text);
    return typeof value === "object" ? (value as Record<string, unknown> | null) : null;
  } catch {
    return null;
  }
}

function nextSequence(vault: QueryConnection, { rootBlockId }: DocumentRoot): number {
  const sql = "SELECT coalesce(max(sequence), -1) + 1 AS next FROM block WHERE container = ?";
  return vault.get<{ next: number }>(sql, rootBlockId)!.next;
}

/*
 * Builds the rows of CSV exports from blocks of the working database, in a raw and a flattened
 * form. The flattened row contains the whole raw row, so both agree on the shared columns, digest
 * included. Both column lists follow the keys of the returned objects and have to change together
 * with them.
 */
import { createHash } from "node:crypto";
import type { TransformedTreeRow } from "../../working-database/rows.ts";
import { writeWithDetails } from "../write-details.ts";

/** What is the same for all blocks of an export. */
export interface CsvSource {
  readonly datasource: string;
  readonly datastoreGuid: string;
}

export const RAW_CSV_COLUMNS = [
  "id",
  "source_uid",
  "content",
  "container",
  "sequence",
  "ctime",
  "mtime",
  "datasource",
  "datastore_id",
  "annotations_text",
  "annotations_blocks",
  "annotations_marks",
  "sha256",
  "metadata",
];
export const FLATTENED_CSV_COLUMNS = [
  ...RAW_CSV_COLUMNS,
  "root_id",
  "depth",
  "path",
  "transformed_content",
  "lossiness_level",
  "lossiness_score",
  "recovery_hint",
];

/** A block as the vault has it. */
export function toRawCsvRow(row: TransformedTreeRow, { datasource, datastoreGuid }: CsvSource) {
  // The database calls the id _id, the table calls it id.
  const { _id: id, source_uid, content, container, sequence, ctime, mtime, metadata } = row;
  const { annotations_text, annotations_blocks, annotations_marks } = row;
  return {
    id,
    source_uid,
    content,
    container,
    sequence,
    ctime,
    mtime,
    datasource,
    datastore_id: datastoreGuid,
    annotations_text,
    annotations_blocks,
    annotations_marks,
    sha256: blockContentDigest(row),
    metadata,
  };
}

/** The same, with the block's place in its tree and its text in readable form. */
export function toFlattenedCsvRow(row: TransformedTreeRow, source: CsvSource) {
  const { root_id, depth, path, lossiness_level, lossiness_score, recovery_hint } = row;
  return {
    ...toRawCsvRow(row, source),
    root_id,
    depth,
    path,
    transformed_content: writeWithDetails(row),
    lossiness_level,
    lossiness_score,
    recovery_hint,
  };
}

/**
 * Hashes the raw text, its annotations and the metadata. Id, place and times stay out, so two
 * blocks that differ only in those share a digest.
 */
function blockContentDigest(row: TransformedTreeRow): string {
  const { content, annotations_blocks, annotations_marks, annotations_text, metadata } = row;
  // As a JSON array the parts keep their borders: "ab", "c" and "a", "bc" give different digests.
  // Another order of the parts would change the digests of unchanged blocks.
  const parts = [content, annotations_blocks, annotations_marks, annotations_text, metadata];
  return createHash("sha256").update(JSON.stringify(parts)).digest("hex");
}

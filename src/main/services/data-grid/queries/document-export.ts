/*
 * Turns a document into JSON or CSV, either as one string or straight into a file. The ids of its
 * blocks are selected first, and the rows are then loaded in batches by generators, each batch
 * becoming one part of the text. The database is read while the parts are consumed, so it has to
 * stay open until the last one is taken.
 */
import { closeSync, openSync, writeFileSync } from "node:fs";
import type { DocumentPage, TreeRow } from "../../../../../shared/data-grid/document-page.ts";
import type { QueryConnection } from "../../../database/connection/query-connection.ts";
import { stringifyCsvSync } from "../../../features/import-v2/shared/csv.ts";
import { chunksOf } from "../../../libs/chunks-of.ts";
import { queryDocumentDescendants } from "./document-queries.ts";
import { loadTreeRows } from "./document-rows.ts";
import { selectDocumentIds } from "./document-walk.ts";

export interface DocumentTextRequest {
  readonly rootId: string;
  readonly format: "json" | "csv";
}

export interface DocumentFileRequest extends DocumentTextRequest {
  /** There is nothing yet. */
  readonly filePath: string;
}

/**
 * Decides which fields are exported and in which order, for the CSV columns as well as for the
 * keys in JSON.
 */
const COLUMNS = [
  "_id",
  "source_uid",
  "content",
  "container",
  "sequence",
  "depth",
  "annotations_text",
  "annotations_blocks",
  "annotations_marks",
  "metadata",
] satisfies (keyof TreeRow)[];

/** Only blocks that contain each other lie deeper. */
const MAX_DEPTH = 10_000;
/** No text can be much longer. */
const MOST_COPIED_CHARS = 250_000_000;
const BLOCKS_AT_ONCE = 1000;
/**
 * SQLite takes a negative limit as no limit.
 */
const ALL = { limit: -1, offset: 0 };

/** The root alone, with the number of all blocks. */
export function findDocument(db: QueryConnection, rootId: string): DocumentPage {
  return queryDocumentDescendants(db, rootId, { maxDepth: MAX_DEPTH, limit: 1 });
}

/** For the clipboard, which takes a text as a whole. */
export function renderDocument(db: QueryConnection, request: DocumentTextRequest): string {
  const parts: string[] = [];
  let length = 0;
  for (const part of renderParts(db, request)) {
    parts.push(part);
    length += part.length;
    // Checked after each part, so that a document that is too large stops early instead of being
    // rendered to its end. The length counts UTF-16 units, not bytes.
    if (length > MOST_COPIED_CHARS) {
      throw new Error("The document is too large to be copied. Save it as a file instead.");
    }
  }
  return parts.join("");
}

/** Documents can be larger than what fits into memory. */
export function writeDocument(db: QueryConnection, { filePath, ...request }: DocumentFileRequest): void {
  // The flag makes opening fail if the file exists, so nothing is overwritten.
  const file = openSync(filePath, "wx");
  try {
    // Given a descriptor, writeFileSync goes on from the current position, so the parts follow one
    // another instead of replacing each other.
    for (const part of renderParts(db, request)) writeFileSync(file, part);
  } finally {
    closeSync(file);
  }
}

function renderParts(db: QueryConnection, { rootId, format }: DocumentTextRequest): Iterable<string> {
  const blocks = readBlocks(db, Number.parseInt(rootId, 10));
  return format === "json" ? renderJson(blocks) : renderCsv(blocks);
}

function* readBlocks(db: QueryConnection, rootId: number): Iterable<object[]> {
  const ids = selectDocumentIds(db, { rootId, maxDepth: MAX_DEPTH, isBounded: false }, ALL);
  for (const some of chunksOf(ids, BLOCKS_AT_ONCE)) yield loadTreeRows(db, some, rootId);
}

/**
 * Each batch is stringified as an array of its own and loses its brackets, so that the parts form
 * a single array. Batches [a] and [b] give "[\n", a, ",\n", b and "\n]".
 */
function* renderJson(blocks: Iterable<object[]>): Iterable<string> {
  let start = "[\n";
  for (const some of blocks) {
    // An array as the second argument lets through just the listed keys, in the order of the list.
    const list = JSON.stringify(some, [...COLUMNS], 2);
    yield start + list.slice("[\n".length, -"\n]".length);
    start = ",\n";
  }
  yield "\n]";
}

function* renderCsv(blocks: Iterable<object[]>): Iterable<string> {
  let header = true;
  for (const some of blocks) {
    yield stringifyCsvSync(some, COLUMNS, { header });
    // The column names belong above the first batch only.
    header = false;
  }
}

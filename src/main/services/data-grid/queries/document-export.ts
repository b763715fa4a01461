import { randomUUID } from "node:crypto";
import { closeSync, openSync, renameSync, rmSync, writeFileSync } from "node:fs";
import { createRequire } from "node:module";
import { dirname, join } from "node:path";
import type { ExportDocumentRequest } from "../../../../../shared/data-grid/data-grid-requests.ts";
import type { DocumentPage, TreeRow } from "../../../../../shared/data-grid/document-page.ts";
import type { QueryConnection } from "../../../database/connection/query-connection.ts";
import { stringifyCsvSync } from "../../../features/import-v2/shared/csv.ts";
import { chunksOf } from "../../../libs/chunks-of.ts";
import { findStoredFileLinks } from "../../export/transform/media-target.ts";
import { queryDocumentDescendants } from "./document-queries.ts";
import { loadTreeRows } from "./document-rows.ts";
import { selectDocumentIds } from "./document-walk.ts";

export type DocumentTextRequest = Required<Pick<ExportDocumentRequest, "rootId" | "datastoreId" | "format">>;

export interface DocumentFileRequest extends DocumentTextRequest {
  readonly filePath: string;
}

export interface WrittenDocument {
  readonly datastoreGuid: string;
  /** Files of the datastore to which the document links, as if they lay beside it. */
  readonly storedFiles: readonly string[];
}

const load = createRequire(import.meta.url);

const COLUMNS = [
  ...(["_id", "source_uid", "content", "container", "sequence", "depth"] as const),
  ...(["annotations_text", "annotations_blocks", "annotations_marks", "metadata"] as const),
];

export type DocumentBlock = Pick<TreeRow, (typeof COLUMNS)[number]>;

/** Only blocks that contain each other lie deeper. */
const MAX_DEPTH = 10_000;
/** No text can be much longer. */
const MOST_COPIED_CHARS = 250_000_000;
const BLOCKS_AT_ONCE = 1000;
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
    if (length > MOST_COPIED_CHARS) {
      throw new Error("The document is too large to be copied. Save it as a file instead.");
    }
  }
  return parts.join("");
}

/** Documents can be larger than what fits into memory. */
export function writeDocument(
  db: QueryConnection,
  { filePath, ...request }: DocumentFileRequest,
): WrittenDocument {
  const storedFiles = new Set<string>();
  const parts = renderParts(db, request);
  replaceFile(filePath, request.format === "markdown" ? noteStoredFiles(parts, storedFiles) : parts);
  const datastore = db.get<{ guid: string }>("SELECT guid FROM datastore WHERE _id = ?", request.datastoreId);
  return { datastoreGuid: datastore?.guid ?? "", storedFiles: [...storedFiles] };
}

function* noteStoredFiles(parts: Iterable<string>, names: Set<string>): Iterable<string> {
  for (const part of parts) {
    for (const [, name] of findStoredFileLinks(part)) names.add(name!);
    yield part;
  }
}

/** What is there already stays until the new file is whole. */
function replaceFile(path: string, parts: Iterable<string>): void {
  const unfinishedPath = join(dirname(path), `.${randomUUID()}.part`);
  const file = openSync(unfinishedPath, "wx");
  try {
    try {
      for (const part of parts) writeFileSync(file, part);
    } finally {
      closeSync(file);
    }
    renameSync(unfinishedPath, path);
  } catch (error) {
    rmSync(unfinishedPath, { force: true });
    throw error;
  }
}

function renderParts(db: QueryConnection, request: DocumentTextRequest): Iterable<string> {
  const blocks = readBlocks(db, Number.parseInt(request.rootId, 10));
  switch (request.format) {
    case "json":
      return renderJson(blocks);
    case "csv":
      return renderCsv(blocks);
    default:
      return loadMarkdownRenderer()(db, blocks, request.datastoreId);
  }
}

function* readBlocks(db: QueryConnection, rootId: number): Iterable<DocumentBlock[]> {
  const ids = selectDocumentIds(db, { rootId, maxDepth: MAX_DEPTH, isBounded: false }, ALL);
  for (const some of chunksOf(ids, BLOCKS_AT_ONCE)) yield loadTreeRows(db, some, rootId);
}

function* renderJson(blocks: Iterable<object[]>): Iterable<string> {
  let start = "[\n";
  for (const some of blocks) {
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
    header = false;
  }
}

// No reader of a vault should wait at its start for all that writes Markdown.
function loadMarkdownRenderer() {
  return (load("./document-markdown.ts") as typeof import("./document-markdown.ts")).renderMarkdown;
}

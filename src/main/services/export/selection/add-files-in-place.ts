import { createHash } from "node:crypto";
import { readFileSync, statSync } from "node:fs";
import { extname } from "node:path";
import { MARKDOWN } from "../../../../../shared/datasources/sources/markdown.ts";
import { decodeText } from "../../../../../shared/decode-text.ts";
import { resourceUriOf } from "../../../features/import-v2/packages/resource-file-name.ts";
import { BLOCK_MARKER } from "../../../features/import-v2/parsing/annotation-types.ts";
import { kestruneBlockParser, plainBlockText } from "../../../features/import-v2/parsing/parse-block.ts";
import { mimeTypeOfExtension } from "../../../features/import-v2/shared/known-file-types.ts";
import { fenceCode } from "../../../features/import-v2/shared/markdown/fence-code.ts";
import { messageOf } from "../../../libs/message-of.ts";
import { isRecord, parseRecord } from "../../../libs/parse-record.ts";
import type { ExportStageContext } from "../pipeline/export-stage-context.ts";
import { RESOURCES_MISSING } from "../pipeline/stage-problems.ts";
import type { NewSourceBlock } from "../working-database/rows.ts";
import { createPlaceFinder } from "./find-file-in-place.ts";

interface FileRow {
  readonly _id: number;
  readonly source_uid: string;
  readonly content: string;
  readonly metadata: string;
}

/** The window shows no longer texts either. */
const MOST_TEXT_BYTES = 1_000_000;
const PAGE_ROWS = 500;
const MOST_NAMED = 20;

const FIND_LAST = "SELECT IFNULL(MAX(_id), 0) AS id FROM source_blocks";
const NOTE_PLACE = "INSERT OR REPLACE INTO files_in_place (name, path) VALUES (?, ?)";
const FIND_FILES = `
  SELECT _id, source_uid, content, metadata FROM source_blocks
  WHERE _id > ? AND _id <= ? AND instr(metadata, '"scheme":"system"') ORDER BY _id LIMIT ${PAGE_ROWS}`;

/** Their text says all that is in them, and is in the vault. */
const READ_WHOLE: ReadonlySet<unknown> = new Set(["markdown-document", "csv-table"]);
const PLAIN_TEXTS: ReadonlySet<unknown> = new Set(["plain-text", "ics-calendar", "vcf-contacts"]);

/**
 * The files of an imported folder stay where they lie, and most are read only when somebody looks at them. Whoever gets
 * the export can't do that, so it has their texts, and brings the others along. Answers how many blocks that adds.
 */
export async function addFilesInPlace(context: ExportStageContext, datastore: number): Promise<number> {
  const { tempDb, cancellationToken, logger } = context;
  const findPlace = createPlaceFinder(context.vaultDb.db, datastore);
  const lastId = tempDb.execute<{ id: number }>(FIND_LAST)[0]!.id;
  const missing: string[] = [];
  let added = 0;
  let rows = findFiles(context, 0, lastId);
  while (rows.length > 0) {
    const blocks: NewSourceBlock[] = [];
    for (const row of rows) {
      cancellationToken.throwIfCancelled();
      try {
        const content = readContent(row, findPlace, tempDb);
        if (content) blocks.push(toBlock(content, row, lastId + added + blocks.length + 1));
      } catch (error) {
        logger.warn("Failed to read a file", { file: row.source_uid, error: messageOf(error) });
        missing.push(row.content);
      }
    }
    await tempDb.insertSourceBlocksBatch(blocks);
    added += blocks.length;
    rows = findFiles(context, rows.at(-1)!._id, lastId);
  }
  if (added > 0) await tempDb.computeTreeMetadata();
  if (missing.length > 0) {
    context.pushWarning({
      ...{ stage: "source-selection", code: RESOURCES_MISSING },
      message: `${missing.length} file(s) could not be read where they lie`,
      details: { missing: missing.length, filenames: missing.slice(0, MOST_NAMED) },
    });
  }
  return added;
}

const findFiles = ({ tempDb }: ExportStageContext, after: number, last: number) =>
  tempDb.execute<FileRow>(FIND_FILES, [after, last]);

type Content = Pick<
  NewSourceBlock,
  "content" | "annotations_text" | "annotations_blocks" | "annotations_marks" | "metadata"
>;

function readContent(
  { source_uid, content: filename, metadata }: FileRow,
  findPlace: (uri: string) => string,
  tempDb: ExportStageContext["tempDb"],
): Content | undefined {
  const { entity, processed_data: processed } = parseRecord(metadata) ?? {};
  const properties = isRecord(entity) && isRecord(entity.properties) ? entity.properties : {};
  const { location, hash, readable } = properties;
  if (!isRecord(location) || typeof location.uri !== "string") return undefined;
  // Links lead to what is exported by itself, if it lies in the folder.
  if (isRecord(entity) && entity.subtype !== "filesystem") return undefined;
  const { fileKind, previewRenderers } = isRecord(processed) ? processed : {};
  const renderers: readonly unknown[] = Array.isArray(previewRenderers) ? previewRenderers : [];
  if (READ_WHOLE.has(fileKind) && renderers.includes("blockified")) return undefined;
  if (readable === false) throw new Error("It could not be read when it was imported");
  const path = findPlace(location.uri);
  const { size } = statSync(path);
  if (size === 0) return undefined;
  const extension = extname(filename).slice(1).toLowerCase();
  if (renderers.includes("text") && fileKind !== "svg-text" && size <= MOST_TEXT_BYTES) {
    const text = decodeText(readFileSync(path));
    if (!text.includes("\0")) return describeText(text, PLAIN_TEXTS.has(fileKind) ? undefined : extension);
  }
  const name = typeof hash === "string" ? hash : createHash("sha256").update(source_uid).digest("hex");
  const address = resourceUriOf(name, filename);
  tempDb.execute(NOTE_PLACE, [address.slice("res://".length), path]);
  return describeFile(filename, address, mimeTypeOfExtension(extension) ?? "application/octet-stream");
}

function describeText(text: string, language: string | undefined): Content {
  const content = language === undefined ? text : fenceCode(text.trimEnd(), language);
  const parsed =
    language === undefined ? plainBlockText(text) : kestruneBlockParser(content, MARKDOWN.id, {});
  return {
    ...{ content, metadata: "{}", annotations_text: parsed.text },
    annotations_blocks: JSON.stringify(parsed.blocks),
    annotations_marks: JSON.stringify(parsed.marks),
  };
}

function describeFile(filename: string, address: string, type: string): Content {
  const media = { type: "media", parents: [], selfClosing: true };
  const properties = { resource_uri: address, mime_type: type, filename };
  return {
    ...{ content: "", annotations_text: BLOCK_MARKER, annotations_marks: "[]" },
    annotations_blocks: JSON.stringify([{ ...media, attributes: { src: address, filename, type } }]),
    metadata: JSON.stringify({ component_entities: [{ entity_properties: properties }] }),
  };
}

const toBlock = (content: Content, { _id: container, source_uid }: FileRow, _id: number): NewSourceBlock => ({
  ...{ _id, container, source_uid: `${source_uid}#content`, sequence: Number.MAX_SAFE_INTEGER },
  ...{ ctime: null, mtime: null },
  ...content,
});

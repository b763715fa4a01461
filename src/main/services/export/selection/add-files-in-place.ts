import { createHash } from "node:crypto";
import type { Stats } from "node:fs";
import { MARKDOWN } from "../../../../../shared/datasources/sources/markdown.ts";
import { createPlaceFinder } from "../../../features/import-v2/files-in-place/create-place-finder.ts";
import {
  type FileInPlace,
  measureFileInPlace,
  readTextInPlace,
  toFileInPlace,
} from "../../../features/import-v2/files-in-place/file-in-place.ts";
import { NoRoomError } from "../../../features/import-v2/packages/no-room-error.ts";
import { resourceUriOf } from "../../../features/import-v2/packages/resource-file-name.ts";
import { BLOCK_MARKER } from "../../../features/import-v2/parsing/annotation-types.ts";
import { kestruneBlockParser, plainBlockText } from "../../../features/import-v2/parsing/parse-block.ts";
import { mimeTypeOfExtension } from "../../../features/import-v2/shared/known-file-types.ts";
import { fenceCode } from "../../../features/import-v2/shared/markdown/fence-code.ts";
import { measureFreeBytes } from "../../../libs/measure-free-bytes.ts";
import { messageOf } from "../../../libs/message-of.ts";
import { ExportError } from "../pipeline/export-error.ts";
import type { ExportStageContext } from "../pipeline/export-stage-context.ts";
import { RESOURCES_MISSING } from "../pipeline/stage-problems.ts";
import type { NewSourceBlock } from "../working-database/rows.ts";
import { showFilesInPlace } from "./show-files-in-place.ts";

interface FileRow {
  readonly _id: number;
  readonly source_uid: string;
  readonly content: string;
  readonly metadata: string;
}

type ShownFile = Pick<FileRow, "content" | "metadata">;

/**
 * Each page starts after the last _id of the one before, and an empty page ends the walk: 1,200
 * rows take pages of 500, 500 and 200 and one more query.
 */
const PAGE_ROWS = 500;
/** Texts are held in memory until so much of them can be written at once. */
const HELD_CHARS = 4_000_000;
/**
 * The warning carries no more names than this, but the full count: with 35 missing files it says
 * 35 and names 20.
 */
const MOST_NAMED = 20;
/** The window shows no longer texts either. Such a file comes along as it is. */
const MOST_TEXT_BYTES = 1_000_000;

const FIND_LAST = "SELECT IFNULL(MAX(_id), 0) AS id FROM source_blocks";
/**
 * Names are made from content, or from uid, size and time, so the same file can be noted twice,
 * once for itself and once for a note that shows it. OR IGNORE lets such a repeat pass.
 */
const NOTE_FILE = "INSERT OR IGNORE INTO files_in_place (name, path, bytes) VALUES (?, ?, ?)";
const NOTE_UNREAD = "INSERT OR IGNORE INTO unread_files (uid) VALUES (?)";
const SUM_FILES = "SELECT IFNULL(SUM(bytes), 0) AS bytes FROM files_in_place";
const FIND_FILE = "SELECT content, metadata FROM block WHERE datastore = ? AND source_uid = ?";
/**
 * The text search only narrows the rows down; toFileInPlace decides afterwards whether a row is
 * such a file.
 */
const FIND_FILES = `
  SELECT _id, source_uid, content, metadata FROM source_blocks
  WHERE _id > ? AND _id <= ? AND instr(metadata, '"scheme":"system"') ORDER BY _id LIMIT ${PAGE_ROWS}`;

/**
 * The files of an imported folder stay where they lie, and most are read only when somebody looks at them. Whoever gets
 * the export can't do that, so it has their texts, and brings the others along. Answers how many blocks that adds.
 */
export async function addFilesInPlace(context: ExportStageContext, datastore: number): Promise<number> {
  const { tempDb, cancellationToken, logger } = context;
  const findPlace = createPlaceFinder(context.vaultDb.db, datastore);
  // Taken before anything is added. It is the upper bound for the pages, so the new content blocks
  // are never read as files, and new ids count on from it. An empty table gives 0 and thus no
  // rows.
  const lastId = tempDb.execute<{ id: number }>(FIND_LAST)[0]!.id;
  /** Their names, by those of their blocks. */
  const missing = new Map<string, string>();
  // Keyed by uid, so a file that fails in both passes, as itself and as a picture in a note,
  // counts once in the warning.
  const noteMissing = (uid: string, name: string, error: unknown) => {
    logger.warn("Failed to read a file", { file: uid, error: messageOf(error) });
    missing.set(uid, name);
    tempDb.execute(NOTE_UNREAD, [uid]);
  };
  let added = 0;
  let heldChars = 0;
  let blocks: NewSourceBlock[] = [];
  const write = async () => {
    await tempDb.insertSourceBlocksBatch(blocks);
    // A fresh array takes over, and the one handed to the insert isn't touched again.
    [blocks, heldChars] = [[], 0];
  };
  let rows = findFiles(context, 0, lastId);
  while (rows.length > 0) {
    for (const row of rows) {
      // Stands outside of the try, or a cancellation would be taken for an unreadable file and the
      // loop would go on.
      cancellationToken.throwIfCancelled();
      try {
        const content = readContent(row, findPlace, tempDb);
        if (!content) continue;
        added += 1;
        // The count was raised just before, so with a lastId of 120 the first content block gets
        // 121, the next one 122.
        blocks.push(toBlock(content, row, lastId + added));
        heldChars += content.content.length;
      } catch (error) {
        noteMissing(row.source_uid, row.content, error);
      }
      // Checked after the text was added, so the held texts can exceed the limit by the length of
      // the last one.
      if (heldChars > HELD_CHARS) await write();
    }
    // Whatever is left of a page is written before the next is fetched, so nothing is still held
    // when the loop ends.
    await write();
    rows = findFiles(context, rows.at(-1)!._id, lastId);
  }
  // What a note shows comes along also when nobody has chosen it.
  showFilesInPlace(context, (uid) => {
    // Looked up in the vault and not in the working database, since a picture that nobody has
    // chosen has no row there.
    const file = context.vaultDb.db.get<ShownFile>(FIND_FILE, datastore, uid);
    const known = file && toFileInPlace(file.content, file.metadata);
    if (!known) return undefined;
    try {
      const path = findPlace(known.uri);
      return noteFile(known, path, measureFileInPlace(path), uid, tempDb);
    } catch (error) {
      noteMissing(uid, known.filename, error);
      return undefined;
    }
  });
  // Both passes have noted their files by now. Any earlier, the pictures shown by notes would be
  // missing from the sum.
  failWithoutRoom(context);
  if (added > 0) await tempDb.computeTreeMetadata();
  warnOfMissing([...missing.values()], context);
  return added;
}

function warnOfMissing(filenames: readonly string[], context: ExportStageContext): void {
  if (filenames.length === 0) return;
  context.pushWarning({
    stage: "source-selection",
    code: RESOURCES_MISSING,
    message: `${filenames.length} file(s) could not be read where they lie`,
    details: { missing: filenames.length, filenames: filenames.slice(0, MOST_NAMED) },
  });
}

/** Copying would end only once the drive is full, perhaps hours later. */
function failWithoutRoom({ input, outputDir, tempDb }: ExportStageContext): void {
  // Without files nothing gets copied, so their size doesn't matter, though they were noted all
  // the same.
  if (input.isWithoutFiles) return;
  const neededBytes = tempDb.execute<{ bytes: number }>(SUM_FILES)[0]!.bytes;
  const freeBytes = measureFreeBytes(outputDir);
  if (neededBytes <= freeBytes) return;
  // Made only for its wording. What is thrown is a fatal ExportError with the code NO_ROOM.
  const { message } = new NoRoomError(outputDir, { neededBytes, freeBytes });
  throw new ExportError(message, "NO_ROOM", { fatal: true });
}

const findFiles = ({ tempDb }: ExportStageContext, after: number, last: number) =>
  tempDb.execute<FileRow>(FIND_FILES, [after, last]);

type Content = Pick<
  NewSourceBlock,
  "content" | "annotations_text" | "annotations_blocks" | "annotations_marks" | "metadata"
>;

/**
 * Undefined means that no block is added: the row isn't a file in place, or the file is empty.
 * Failures are thrown, and the caller notes them as missing.
 */
function readContent(
  { source_uid, content: filename, metadata }: FileRow,
  findPlace: (uri: string) => string,
  tempDb: ExportStageContext["tempDb"],
): Content | undefined {
  const known = toFileInPlace(filename, metadata);
  if (!known) return undefined;
  if (!known.isReadable) throw new Error("It could not be read when it was imported");
  const path = findPlace(known.uri);
  const stats = measureFileInPlace(path);
  if (stats.size === 0) return undefined;
  // The size is asked first, so a large file is never loaded: 1,000,000 bytes are still read as
  // text, 1,000,001 are not. Undefined, for its size or from the reader, leads to describeFile.
  const text = stats.size > MOST_TEXT_BYTES ? undefined : readTextInPlace(path, known);
  if (text !== undefined) return describeText(text, known);
  return describeFile(known, noteFile(known, path, stats, source_uid, tempDb));
}

/** Has a file come along, and answers where the texts find it. */
function noteFile(
  known: FileInPlace,
  path: string,
  { size, mtime }: Stats,
  uid: string,
  tempDb: ExportStageContext["tempDb"],
): string {
  const state = [size, mtime.toISOString()] as const;
  const address = resourceUriOf(nameContent(known, state, uid), known.filename);
  // The table holds the address without its scheme, while blocks hold it in full. Both must come
  // from the same value, or the blocks would point to nothing.
  tempDb.execute(NOTE_FILE, [address.slice("res://".length), path, size]);
  return address;
}

/** Files of the same content share one. Of one that was changed since, the import's hash tells nothing. */
function nameContent({ hash, sizeBytes, modifiedAt }: FileInPlace, state: readonly unknown[], uid: string) {
  // The import's hash is used only while size and time of change are still those of the import.
  // Otherwise the name is a hash of uid, size and time: an edited file gets a new one, and two
  // edited files of equal size and time stay apart by their uid.
  const isAsImported = hash !== undefined && sizeBytes === state[0] && modifiedAt === state[1];
  return isAsImported
    ? hash
    : createHash("sha256")
        .update(JSON.stringify([uid, ...state]))
        .digest("hex");
}

function describeText(text: string, { isCode, extension }: FileInPlace): Content {
  // Code is fenced and then parsed as Markdown, so it becomes a code block. Other text is taken
  // literally, and its characters don't turn into formatting.
  const content = isCode ? fenceCode(text.trimEnd(), extension) : text;
  const parsed = isCode ? kestruneBlockParser(content, MARKDOWN.id, {}) : plainBlockText(text);
  return {
    content,
    metadata: "{}",
    annotations_text: parsed.text,
    annotations_blocks: JSON.stringify(parsed.blocks),
    annotations_marks: JSON.stringify(parsed.marks),
  };
}

/**
 * The content is empty, as the block is nothing but media: the marker is its text, and the address
 * stands both in the annotation and in the entity properties.
 */
function describeFile({ filename, extension }: FileInPlace, address: string): Content {
  const type = mimeTypeOfExtension(extension) ?? "application/octet-stream";
  const media = { type: "media", parents: [], selfClosing: true };
  const properties = { resource_uri: address, mime_type: type, filename };
  return {
    content: "",
    annotations_text: BLOCK_MARKER,
    annotations_marks: "[]",
    annotations_blocks: JSON.stringify([{ ...media, attributes: { src: address, filename, type } }]),
    metadata: JSON.stringify({ component_entities: [{ entity_properties: properties }] }),
  };
}

/**
 * The file's own block becomes the container. The highest possible sequence puts the content after
 * whatever else lies in it, and the suffix keeps its uid apart from the file's.
 */
const toBlock = (content: Content, { _id: container, source_uid }: FileRow, _id: number): NewSourceBlock => ({
  _id,
  container,
  source_uid: `${source_uid}#content`,
  sequence: Number.MAX_SAFE_INTEGER,
  ctime: null,
  mtime: null,
  ...content,
});

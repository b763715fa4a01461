/*
 * Turns the stored bytes of a table into its texts and their formatted bodies. The bytes are
 * decompressed and parsed into a graph of objects, in which the object of the table leads to its
 * rows, columns and cells. Rows and columns are resolved first, as the size check and the grid of
 * cells depend on them. Data that can't be read give undefined, while a table left without rows or
 * columns gives an empty one.
 */
import { OTelLoggerFactory } from "../../../../../core/logging/otel-logger-factory.ts";
import { decompress } from "../decompress.ts";
import { type Entry, type ObjectData, parseMergableDataProto } from "./object-graph.ts";
import { findMapEntryByKey, resolveCellContent, resolveOrderedSet } from "./table-cells.ts";

export interface DecodedTable {
  /** From top to bottom, each with the texts of its cells as they are read. */
  readonly rows: readonly (readonly string[])[];
  /** The same texts with their formatting. */
  readonly bodies: readonly (readonly (Uint8Array | undefined)[])[];
  readonly rowCount: number;
  readonly columnCount: number;
}

type LogContext = Readonly<Record<string, unknown>>;

const MAX_DECOMPRESSED_SIZE = 64 * 1024 * 1024;
/**
 * Holds for rows and columns separately: 4,000 by 4,000 passes, 4,001 rows of one column do not.
 */
export const MAX_TABLE_DIMENSION = 4_000;

/**
 * The type's name within the graph. The attachment's row calls its type `com.apple.notes.table`
 * instead.
 */
const TABLE_TYPE = "com.apple.notes.ICTable";
const RIGHT_TO_LEFT = "CRTableColumnDirectionRightToLeft";

const logger = OTelLoggerFactory.getLogger("kestrune.import-v2.apple-notes-tables");

/** The table of an attachment. What can't be read gives none, and a line in the log. */
export function decodeMergeableTable(
  data: Uint8Array | null | undefined,
  logContext: LogContext,
): DecodedTable | undefined {
  // Missing or empty data leave here without a line in the log.
  if (!data?.length) return undefined;
  try {
    return readTable(tryDecompress(data, logContext), logContext);
  } catch (error) {
    const text = error instanceof Error ? (error.stack ?? error.message) : String(error);
    logger.warn("Failed to decode ZMERGEABLEDATA", { ...logContext, error: text });
    return undefined;
  }
}

/**
 * Bytes that no decompressor takes are passed on as a copy, so data stored without compression
 * still decode. Whether they make sense is left to the parsing.
 */
export function tryDecompress(bytes: Uint8Array, logContext: LogContext): Buffer {
  const decompressed = decompress(bytes, MAX_DECOMPRESSED_SIZE);
  if (decompressed) return decompressed;
  logger.warn("All decompressors failed; treating ZMERGEABLEDATA as raw protobuf", logContext);
  return Buffer.from(bytes);
}

function readTable(bytes: Buffer, logContext: LogContext): DecodedTable | undefined {
  // Gives undefined, so that a failing step can log and leave in one statement.
  const warn = (message: string, details?: object) => {
    logger.warn(message, { ...logContext, ...details });
    return undefined;
  };
  const graph = parseMergableDataProto(bytes);
  if (!graph) return warn("MergableDataProto missing data field");
  const mapEntries = findRootTableObject(graph)?.customMap?.mapEntry;
  if (!mapEntries) return warn("No com.apple.notes.ICTable type found in object graph");
  /** The object that a field of the table points to; null without such a field. */
  const findObject = (name: string): Entry | undefined | null => {
    const found = findMapEntryByKey(mapEntries, graph.keyItem, name);
    // Place -1 is in no array, so a field that points nowhere gives undefined, while null means
    // that the field is missing. Only null ends the decoding for rows and columns; undefined
    // counts as an empty set.
    return found ? graph.entry[found.value?.objectIndex ?? -1] : null;
  };

  const rowSet = findObject("crRows");
  if (rowSet === null) return warn("Missing crRows in table object");
  const columnSet = findObject("crColumns");
  if (columnSet === null) return warn("Missing crColumns in table object");
  const rowUuids = rowSet ? resolveOrderedSet(rowSet, graph) : [];
  const columnUuids = columnSet ? resolveOrderedSet(columnSet, graph) : [];
  const rowCount = rowUuids.length;
  const columnCount = columnUuids.length;
  if (rowCount === 0 || columnCount === 0) {
    warn("Empty table after tombstone resolution", { rows: rowCount, columns: columnCount });
    return { rows: [], bodies: [], rowCount: 0, columnCount: 0 };
  }
  // Has to come before the cells are resolved, as that makes a grid of rows times columns.
  if (Math.max(rowCount, columnCount) > MAX_TABLE_DIMENSION) {
    const size = { rows: rowCount, columns: columnCount, cap: MAX_TABLE_DIMENSION };
    return warn("Table dimensions exceed safety cap; skipping decode", size);
  }

  // Without `cellColumns` the table keeps its size, and its cells are empty.
  const cells = resolveCellContent(findObject("cellColumns") ?? undefined, columnUuids, rowUuids, graph);
  // Reverses each row in place, before texts and bodies are taken from it, so both have the same
  // order: A, B becomes B, A.
  if (textOf(findObject("crTableColumnDirection"), graph) === RIGHT_TO_LEFT)
    for (const row of cells) row.reverse();
  const rows = cells.map((row) => row.map((cell) => cell?.noteText ?? ""));
  // A cell without text is undefined here, but an empty string in `rows`.
  const bodies = cells.map((row) => row.map((cell) => cell?.body));
  return { rows, bodies, rowCount, columnCount };
}

function findRootTableObject({ entry, typeItem }: ObjectData): Entry | undefined {
  return entry.find(({ customMap }) => typeItem[customMap?.type ?? -1] === TABLE_TYPE);
}

/** A text that the table refers to. Some stand in an object of their own. */
function textOf(object: Entry | undefined | null, { entry, keyItem }: ObjectData): string | undefined {
  // The text stands here itself, or under the key `self` of the object pointed to. An empty text
  // counts as found.
  const { stringValue, objectIndex } = object?.registerLatest?.contents ?? {};
  if (stringValue !== undefined) return stringValue;
  const mapEntries = entry[objectIndex ?? -1]?.customMap?.mapEntry ?? [];
  return findMapEntryByKey(mapEntries, keyItem, "self")?.value?.stringValue;
}

import { closeSync, openSync, readFileSync, readSync, type Stats, statSync } from "node:fs";
import { extname } from "node:path";
import { decodeText } from "../../../../../shared/decode-text.ts";
import { isRecord, parseRecord } from "../../../../../shared/values.ts";

/** A file that an import has left where it lies, as the vault knows it. */
export interface FileInPlace {
  readonly filename: string;
  /** In lower case, without its dot. */
  readonly extension: string;
  /** "system://…" */
  readonly uri: string;
  /** Of its bytes when it was imported, if they were looked at. */
  readonly hash: string | undefined;
  readonly sizeBytes: unknown;
  readonly modifiedAt: unknown;
  readonly isReadable: boolean;
  readonly isText: boolean;
  /** Its lines are no prose. */
  readonly isCode: boolean;
}

const MOST_BYTES_PER_CHARACTER = 3;
/** The sign of its encoding stands before a text, and the last character that is read may be cut. */
const SPARE_BYTES = 8;

/** Spares a look into all other metadata, which can be long. */
const LEFT_IN_PLACE = '"scheme":"system"';

/** Their text says all that is in them, and is in the vault. */
const READ_WHOLE: ReadonlySet<unknown> = new Set(["markdown-document", "plain-text", "csv-table"]);
const PLAIN_TEXTS: ReadonlySet<unknown> = new Set(["plain-text", "ics-calendar", "vcf-contacts"]);
const PICTURE = "svg-text";

/** Nothing for all other blocks, and for a file whose text the vault has. */
export function toFileInPlace(filename: string, metadata: string | null): FileInPlace | undefined {
  if (!metadata?.includes(LEFT_IN_PLACE)) return undefined;
  const { entity, processed_data: processed } = parseRecord(metadata) ?? {};
  // Links lead to what the import has met by itself, if it lies in the folder.
  if (!isRecord(entity) || entity.subtype !== "filesystem" || !isRecord(entity.properties)) return undefined;
  const { location, hash, size_bytes: sizeBytes, modified_at: modifiedAt, readable } = entity.properties;
  if (!isRecord(location) || typeof location.uri !== "string") return undefined;
  const { fileKind, previewRenderers } = isRecord(processed) ? processed : {};
  const renderers: readonly unknown[] = Array.isArray(previewRenderers) ? previewRenderers : [];
  if (READ_WHOLE.has(fileKind) && renderers.includes("blockified")) return undefined;
  return {
    filename,
    extension: extname(filename).slice(1).toLowerCase(),
    uri: location.uri,
    hash: typeof hash === "string" ? hash : undefined,
    sizeBytes,
    modifiedAt,
    isReadable: readable !== false,
    isText: renderers.includes("text") && fileKind !== PICTURE,
    isCode: !PLAIN_TEXTS.has(fileKind),
  };
}

/** Nothing where it turns out to be no text. Of a long one, no more is read than is wanted. */
export function readTextInPlace(
  path: string,
  { isText }: FileInPlace,
  mostCharacters = Number.POSITIVE_INFINITY,
): string | undefined {
  if (!isText) return undefined;
  const text = decodeText(readBeginning(path, mostCharacters * MOST_BYTES_PER_CHARACTER + SPARE_BYTES));
  return text.includes("\0") ? undefined : text.slice(0, mostCharacters);
}

function readBeginning(path: string, mostBytes: number): Uint8Array {
  if (measureFileInPlace(path).size <= mostBytes) return readFileSync(path);
  const bytes = new Uint8Array(mostBytes);
  const file = openSync(path, "r");
  try {
    return bytes.subarray(0, readSync(file, bytes));
  } finally {
    closeSync(file);
  }
}

/** Fails for a folder that the system shows as one file: as many files can lie in it as in any other. */
export function measureFileInPlace(path: string): Stats {
  const stats = statSync(path);
  if (!stats.isFile()) throw new Error("It is a folder of its own");
  return stats;
}

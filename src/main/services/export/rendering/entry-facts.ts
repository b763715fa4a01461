import { isRecord, type PlainRecord, parseRecord } from "../../../libs/parse-record.ts";
import type { SourceBlockRow } from "../working-database/rows.ts";
import { firstText } from "./projection/projection-metadata.ts";

/** Imports write the beginning of 1970, wherever that was, for a time that nobody knows. */
const DAY_MS = 24 * 60 * 60 * 1000;

/** What people ask first about an entry, as far as its source tells it. In the order in which documents show it. */
export interface EntryFacts {
  /** As the source writes it: a day, or a time in ISO 8601. */
  readonly created?: string | undefined;
  readonly updated?: string | undefined;
  readonly tags?: unknown;
  readonly author?: unknown;
  readonly url?: string | undefined;
  readonly folder?: string | undefined;
}

export type DatedRow = Pick<SourceBlockRow, "metadata" | "ctime" | "mtime">;

/** Each source has names of its own for these. */
export function readEntryFacts(row: DatedRow, metadata = parseRecord(row.metadata)): EntryFacts {
  const properties = recordIn(recordIn(metadata, "entity"), "properties");
  const original = recordIn(metadata, "original");
  const { created_at, saved_at, date, timestamp, updated_at, modified_at } = properties;
  const { url, source_url, sourceUrl, folder, notebook } = properties;
  const created = firstTime(created_at, saved_at, date, timestamp, row.ctime);
  return {
    created,
    // Blocks of sources that tell a single time have it twice.
    updated: firstTime(updated_at, modified_at, (row.mtime ?? 0) > (row.ctime ?? 0) ? row.mtime : undefined),
    tags: [properties.tags, properties.categories, original.labels].find(isList),
    author: authorIn(properties),
    url: firstText(url, source_url, sourceUrl),
    folder: firstText(folder, notebook) ?? mailFolderIn(recordIn(metadata, "processed_data")),
  };
}

/** For people. A day stays a day. */
export function writeTime(time: string): string {
  const text = new Date(time).toUTCString();
  return time.includes(":") ? text : text.slice(0, "Thu, 01 Jan 1970".length);
}

function authorIn({ author, source_author, from, from_name }: PlainRecord): unknown {
  if (isList(author)) return author;
  const [name, address] = [firstText(from_name), firstText(from)];
  const sender = name && address && name !== address ? `${name} <${address}>` : (name ?? address);
  return firstText(author, source_author) ?? sender;
}

/** Mail programs name it from the top of their archive. */
function mailFolderIn({ original_folder_path: path }: PlainRecord): string | undefined {
  return typeof path === "string" ? firstText(path.split("/").slice(1).join("/")) : undefined;
}

function firstTime(...values: readonly unknown[]): string | undefined {
  for (const value of values) {
    if (typeof value !== "string" && typeof value !== "number") continue;
    const time = new Date(value);
    if (Math.abs(time.getTime()) >= DAY_MS) return typeof value === "string" ? value : time.toISOString();
  }
  return undefined;
}

const isList = (value: unknown): value is unknown[] => Array.isArray(value) && value.length > 0;

function recordIn(record: PlainRecord | undefined, name: string): PlainRecord {
  const value = record?.[name];
  return isRecord(value) ? value : {};
}

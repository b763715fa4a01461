import { joinLabels, nameFolder } from "../../../../../shared/reading/folders-of.ts";
import { readSpeaker } from "../../../../../shared/reading/speaker.ts";
import { isRecord, type PlainRecord, parseRecord } from "../../../../../shared/values.ts";
import type { SourceBlockRow } from "../working-database/rows.ts";
import { describeMetadata, firstText } from "./projection/projection-metadata.ts";
import { writeTurn } from "./projection/turn-role.ts";

/** Imports write the beginning of 1970, wherever that was, for a time that nobody knows. */
const DAY_MS = 24 * 60 * 60 * 1000;
const DAY = /^\d{4}-\d\d-\d\d$/;
const ACCOUNT_NUMBER = /^\d+$/;

/** What people ask first about an entry, as far as its source tells it. In the order in which documents show it. */
export interface EntryFacts {
  /** As the source writes it: a day, or a time in ISO 8601. */
  readonly created?: string | undefined;
  readonly updated?: string | undefined;
  readonly tags?: readonly string[] | undefined;
  readonly author?: string | readonly string[] | undefined;
  readonly url?: string | undefined;
  readonly folder?: string | undefined;
}

export type DatedRow = Pick<SourceBlockRow, "metadata" | "ctime" | "mtime">;

/** Each source has names of its own for these. */
export function readEntryFacts(row: DatedRow, metadata = parseRecord(row.metadata)): EntryFacts {
  const properties = recordIn(recordIn(metadata, "entity"), "properties");
  const original = recordIn(metadata, "original");
  const { created_at, saved_at, date, timestamp, updated_at, modified_at } = properties;
  const { url, source_url, sourceUrl, folder, notebook, tags, categories } = properties;
  const { original_folder_path: mailFolder } = recordIn(metadata, "processed_data");
  // Notes can have them in one line.
  const ownTags = typeof tags === "string" ? tags.split(/\s*,\s*/) : tags;
  const created = firstTime(created_at, saved_at, date, timestamp, row.ctime);
  return {
    created,
    // Blocks of sources that tell a single time have it twice.
    updated: firstTime(updated_at, modified_at, (row.mtime ?? 0) > (row.ctime ?? 0) ? row.mtime : undefined),
    tags: listTexts(ownTags, categories, joinLabels(original.labels), original.documentTags),
    author: authorIn(properties) ?? speakerIn(metadata),
    url: firstText(url, source_url, sourceUrl),
    folder: nameFolder({ mailFolder, folder, notebook }) || undefined,
  };
}

/** For people. A day stays a day, and what somebody has typed says what it says, whatever the time zone. */
export function writeTime(time: string): string {
  const text = new Date(time).toUTCString();
  if (DAY.test(time)) return text.slice(0, "Thu, 01 Jan 1970".length);
  return time.endsWith("Z") ? text : time;
}

function authorIn(properties: PlainRecord): EntryFacts["author"] {
  const { author, author_name, author_handle, source_author, from, from_name } = properties;
  const name = firstText(from_name);
  const address = firstText(from);
  const sender = name && address && name !== address ? `${name} <${address}>` : (name ?? address);
  const told = firstText(author_name, author_handle, author, source_author) ?? sender;
  // Where nobody knows the name, some posts have the number of an account.
  return listTexts(author) ?? (told && ACCOUNT_NUMBER.test(told) ? undefined : told);
}

/** As it stands above a turn of a conversation. */
const speakerIn = (metadata: PlainRecord | undefined): string | undefined =>
  readSpeaker(metadata)?.name ? writeTurn(describeMetadata(metadata)).name : undefined;

function firstTime(...values: readonly unknown[]): string | undefined {
  for (const value of values) {
    if (typeof value !== "string" && typeof value !== "number") continue;
    const time = new Date(value);
    if (Math.abs(time.getTime()) >= DAY_MS) return typeof value === "string" ? value : time.toISOString();
  }
  return undefined;
}

const toText = (value: unknown): string | [] =>
  firstText(typeof value === "number" ? String(value) : value) ?? [];

/** The first list that has any. */
function listTexts(...lists: readonly unknown[]): string[] | undefined {
  return lists
    .map((list) => (Array.isArray(list) ? list.flatMap(toText) : []))
    .find(({ length }) => length > 0);
}

function recordIn(record: PlainRecord | undefined, name: string): PlainRecord {
  const value = record?.[name];
  return isRecord(value) ? value : {};
}

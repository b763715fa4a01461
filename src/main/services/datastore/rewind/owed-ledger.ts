import type Database from "better-sqlite3";
import { z } from "zod";
import { parseRecord } from "../../../../../shared/values.ts";
import { type DatastoreMetadataKv, listDatastoreMetadataByPrefix } from "../datastore-metadata-kv.ts";

const KEY_PREFIX = "derived-state-owed:";
const COLUMNS = ["embedding", "graph"] as const;
const columnState = z.enum(["owed", "done"]).optional();

const storedEntry = z
  .object({
    embedding: columnState,
    graph: columnState,
    blockCount: z.number(),
    blocksAdded: z.number().catch(0),
    blocksModified: z.number().catch(0),
    blocksDeleted: z.number().optional().catch(undefined),
    eventSequence: z.number(),
    importId: z.string().min(1),
    reaugmentTempDbPath: z.string().min(1),
  })
  .transform((entry) => ({ ...entry, blocksDeleted: entry.blocksDeleted ?? entry.blockCount }));

/** What still has to be derived anew from a datastore's blocks since it went back to an earlier state. */
export type OwedLedgerEntry = Readonly<z.infer<typeof storedEntry>>;
export type OwedColumn = (typeof COLUMNS)[number];

export interface OwedLedgerInput {
  readonly newEventSequence: number;
  readonly blockCount: number;
  readonly blocksAdded: number;
  readonly blocksModified: number;
  readonly blocksDeleted: number;
  readonly embeddingEnabled: boolean;
  readonly graphEnabled: boolean;
  readonly importId: string;
  readonly reaugmentTempDbPath: string;
}

export function buildOwedLedgerEntry(input: OwedLedgerInput): OwedLedgerEntry | null {
  const { newEventSequence, embeddingEnabled, graphEnabled, ...entry } = input;
  if (!embeddingEnabled && !graphEnabled) return null;
  return {
    ...(embeddingEnabled && { embedding: "owed" }),
    ...(graphEnabled && { graph: "owed" }),
    ...entry,
    eventSequence: newEventSequence,
  };
}

export function parseOwedLedgerEntry(text: string | null): OwedLedgerEntry | null {
  return storedEntry.safeParse(parseRecord(text)).data ?? null;
}

export function writeOwedLedgerEntry(
  kv: DatastoreMetadataKv,
  datastoreId: number,
  entry: OwedLedgerEntry,
): void {
  kv.write(datastoreId, keyOf(entry.eventSequence), JSON.stringify(entry));
}

export function readOwedLedgerEntry(
  kv: DatastoreMetadataKv,
  datastoreId: number,
  eventSequence: number,
): OwedLedgerEntry | null {
  return parseOwedLedgerEntry(kv.read(datastoreId, keyOf(eventSequence)));
}

export function clearOwedLedgerEntry(
  kv: DatastoreMetadataKv,
  datastoreId: number,
  eventSequence: number,
): void {
  kv.remove(datastoreId, keyOf(eventSequence));
}

/** Oldest first, so that newer text is derived last. */
export function listOwedRewindEntries(
  vault: Database.Database,
  datastoreId: number,
): readonly OwedLedgerEntry[] {
  return listDatastoreMetadataByPrefix(vault, datastoreId, KEY_PREFIX)
    .map(({ value }) => parseOwedLedgerEntry(value))
    .filter((entry) => entry !== null)
    .sort((a, b) => a.eventSequence - b.eventSequence);
}

export function stillOwedColumns(entry: OwedLedgerEntry): readonly OwedColumn[] {
  return COLUMNS.filter((column) => entry[column] === "owed");
}

/** What is left of the entry; null once nothing is owed any more. */
export function markOwedColumnDone(
  kv: DatastoreMetadataKv,
  datastoreId: number,
  eventSequence: number,
  column: OwedColumn,
): OwedLedgerEntry | null {
  const entry = readOwedLedgerEntry(kv, datastoreId, eventSequence);
  if (!entry) return null;
  const updated = { ...entry, [column]: "done" };
  if (stillOwedColumns(updated).length === 0) {
    clearOwedLedgerEntry(kv, datastoreId, eventSequence);
    return null;
  }
  writeOwedLedgerEntry(kv, datastoreId, updated);
  return updated;
}

function keyOf(eventSequence: number): string {
  return `${KEY_PREFIX}${eventSequence}`;
}

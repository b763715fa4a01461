import { createHash } from "node:crypto";
import { readFile } from "node:fs/promises";
import { isRecord, type PlainRecord } from "../../../../../shared/values.ts";
import { AtomicOperations } from "../../../filesystem/atomic/atomic-operations.ts";
import { messageOf } from "../../../libs/message-of.ts";
import { canonicalJSON } from "../shared/canonical-json.ts";

export const RESOURCE_INDEX_SCHEMA_VERSION = "kestrune.resource-index.v1";

export interface ResourceIndexEntry {
  /** The event whose folder holds the bytes. */
  readonly ownerEventSequence: number;
  readonly sizeBytes: number;
  readonly originalName: string;
  readonly resourceType: string;
  readonly firstSeenEventSequence: number;
}

/** Named after the file that holds the bytes: their SHA-256 and an extension. */
export type ResourceIndexEntries = Record<string, ResourceIndexEntry>;

/** Tells which event of a datastore holds the bytes of an attachment. */
export interface ResourceIndex {
  readonly schemaVersion: typeof RESOURCE_INDEX_SCHEMA_VERSION;
  readonly datastoreGuid: string;
  readonly generatedAt: string;
  readonly entryCount: number;
  readonly entriesHash: string;
  readonly entries: ResourceIndexEntries;
}

export type ResourceIndexDamage = "parse" | "schema-version" | "entry-count" | "entries-hash";

export class ResourceIndexIntegrityError extends Error {
  override readonly name = "ResourceIndexIntegrityError";
  readonly reason: ResourceIndexDamage;

  constructor(reason: ResourceIndexDamage, message: string, options?: ErrorOptions) {
    super(message, options);
    this.reason = reason;
  }
}

/** Does not depend on the order or the layout in which the entries are written. */
export function computeEntriesHash(entries: object): string {
  return createHash("sha256").update(canonicalJSON(entries), "utf8").digest("hex");
}

/** The caller holds the datastore's writer lock. */
export async function saveResourceIndex(
  indexPath: string,
  content: Omit<ResourceIndex, "entryCount" | "entriesHash">,
): Promise<ResourceIndex> {
  const { schemaVersion, datastoreGuid, generatedAt, entries } = content;
  const entryCount = Object.keys(entries).length;
  const entriesHash = computeEntriesHash(entries);
  const index = { schemaVersion, datastoreGuid, generatedAt, entryCount, entriesHash, entries };
  await AtomicOperations.atomicWrite(indexPath, canonicalJSON(index));
  return index;
}

/** Throws a `ResourceIndexIntegrityError` for a damaged index, and the system's error for one that can't be read. */
export async function loadResourceIndex(indexPath: string): Promise<ResourceIndex> {
  const index = parseIndex(await readFile(indexPath, "utf8"));
  const { schemaVersion, entries } = index;
  if (schemaVersion !== RESOURCE_INDEX_SCHEMA_VERSION) {
    const message = `resource-index.json has unsupported schemaVersion: ${String(schemaVersion)}`;
    throw new ResourceIndexIntegrityError("schema-version", message);
  }
  if (!isRecord(entries)) {
    const message = "resource-index.json `entries` is missing or not an object";
    throw new ResourceIndexIntegrityError("parse", message);
  }
  const entryCount = Object.keys(entries).length;
  if (index.entryCount !== entryCount) {
    const counts = `claimed=${String(index.entryCount)} actual=${entryCount}`;
    throw new ResourceIndexIntegrityError(
      "entry-count",
      `resource-index.json entryCount mismatch: ${counts}`,
    );
  }
  const entriesHash = computeEntriesHash(entries);
  if (index.entriesHash !== entriesHash) {
    const hashes = `claimed=${String(index.entriesHash)} actual=${entriesHash}`;
    throw new ResourceIndexIntegrityError(
      "entries-hash",
      `resource-index.json entriesHash mismatch: ${hashes}`,
    );
  }
  return {
    schemaVersion,
    datastoreGuid: String(index.datastoreGuid ?? ""),
    generatedAt: String(index.generatedAt ?? ""),
    entryCount,
    entriesHash,
    // Their hash vouches for what stands in them.
    entries: entries as ResourceIndexEntries,
  };
}

function parseIndex(text: string): PlainRecord {
  let value: unknown;
  try {
    value = JSON.parse(text);
  } catch (cause) {
    const message = `resource-index.json failed to parse: ${messageOf(cause)}`;
    throw new ResourceIndexIntegrityError("parse", message, { cause });
  }
  if (isRecord(value)) return value;
  throw new ResourceIndexIntegrityError("parse", "resource-index.json is not a JSON object");
}

export interface CommittedResource {
  readonly hashFilename: string;
  readonly sizeBytes: number;
  readonly originalName: string;
  readonly resourceType: string;
}

/** The index after an event has taken files in. Files that it doesn't have stay where they are. */
export function mergeIndexEntries({
  existingEntries,
  results,
  formerNames = new Map(),
  newEventSequence,
}: {
  readonly existingEntries: ResourceIndexEntries;
  readonly results: readonly CommittedResource[];
  /** Of the files that earlier events held, by the names that they have now. */
  readonly formerNames?: ReadonlyMap<string, string>;
  readonly newEventSequence: number;
}): ResourceIndexEntries {
  const entries = { ...existingEntries };
  const names = new Set(results.map(({ hashFilename }) => hashFilename));
  for (const { hashFilename, ...resource } of results) {
    const formerName = formerNames.get(hashFilename) ?? hashFilename;
    const known = entries[hashFilename] ?? existingEntries[formerName];
    if (known) entries[hashFilename] = known;
    if (!names.has(formerName)) delete entries[formerName];
    setOwner(entries, hashFilename, newEventSequence, resource);
  }
  return entries;
}

/** Enters a file under the event that holds it now, and keeps since when it is known. */
export function setOwner(
  entries: ResourceIndexEntries,
  hashFilename: string,
  ownerEventSequence: number,
  { sizeBytes, originalName, resourceType }: Omit<CommittedResource, "hashFilename">,
): void {
  const firstSeenEventSequence = entries[hashFilename]?.firstSeenEventSequence ?? ownerEventSequence;
  entries[hashFilename] = {
    ownerEventSequence,
    sizeBytes,
    originalName,
    resourceType,
    firstSeenEventSequence,
  };
}

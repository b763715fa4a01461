import { type PlainRecord, parseRecord } from "../../../../../shared/values.ts";

/** Names the datastore made from the file that a block stands for. The application wrote it, not the importer. */
const RESERVED_KEY = "relatedDatastore";

/** The metadata to store when an import replaces a block's: the new one, with what the application itself had added. */
export function preserveReservedMetadataKey(
  oldMetadata?: string | null,
  newMetadata?: string | null,
): string {
  const replacement = newMetadata ?? "{}";
  if (!oldMetadata?.includes(RESERVED_KEY)) return replacement;
  const kept = parseRecord(oldMetadata);
  if (!kept || !Object.hasOwn(kept, RESERVED_KEY)) return replacement;
  const merged = parseRecord(replacement);
  if (!merged) return replacement;
  merged[RESERVED_KEY] = kept[RESERVED_KEY];
  return JSON.stringify(merged);
}

/** The metadata as an importer gives it; nothing when it is no record. */
export function withoutReservedMetadataKey(metadata: string): PlainRecord | undefined {
  const record = parseRecord(metadata);
  if (record) delete record[RESERVED_KEY];
  return record;
}

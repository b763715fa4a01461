/*
 * Turns artifact metadata into the plain record that a JSON round trip leaves of it, and throws
 * for what is no record or can't be written as JSON.
 */
import { isRecord, type PlainRecord } from "../../../../../../../shared/values.ts";

/** As it will be read again. */
export function parseArtifactMetadata(metadata: unknown): PlainRecord {
  if (metadata === undefined) return {};
  const stored = isRecord(metadata) ? throughJson(metadata) : undefined;
  if (!isRecord(stored)) throw new Error("Command artifact metadata must be a JSON object");
  return stored;
}

/**
 * Dates come back as strings and undefined fields vanish; a cycle or a bigint makes stringify
 * throw.
 */
function throughJson(value: PlainRecord): unknown {
  try {
    return JSON.parse(JSON.stringify(value));
  } catch (error) {
    throw new Error("Command artifact metadata must be JSON serializable", { cause: error });
  }
}
